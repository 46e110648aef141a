import { LANG_FILE } from "./language.ts";

const root = document.documentElement.dataset;
const colours = ["blue", "orange", "green"];

/** The palette and the accent were set before the page was painted. */
export function startTheme(): void {
  nameToggle();
  document.addEventListener("click", ({ target }) => {
    const button = (target as Element).closest("#j-dark-toggle, [id^=color-]");
    const colour = colours.find((name) => button?.id === `color-${name}`);
    if (button?.id === "j-dark-toggle") toggle();
    if (!colour) return;
    root.themeStyle = colour;
    localStorage.setItem("theme-color", colour);
  });
}

function toggle(): void {
  root.theme = root.theme === "light" ? "dark" : "light";
  root.bsTheme = root.theme;
  localStorage.setItem("theme", root.theme);
  nameToggle();
}

function nameToggle(): void {
  const { darkThemeActivate, lightThemeActivate } = LANG_FILE.theme;
  const name = document.querySelector("#j-dark-toggle span");
  if (name) name.textContent = root.theme === "dark" ? lightThemeActivate : darkThemeActivate;
}
