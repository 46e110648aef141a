// Runs before anything is painted, so that no page flashes in the wrong colours.
const { dataset } = document.documentElement;
const systemTheme = matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
dataset.theme = localStorage.getItem("theme") ?? systemTheme;
dataset.bsTheme = dataset.theme;
dataset.themeStyle = localStorage.getItem("theme-color") ?? "blue";
