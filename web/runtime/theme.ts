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
    show({ themeStyle: colour });
    localStorage.setItem("theme-color", colour);
  });
}

function toggle(): void {
  const theme = root.theme === "light" ? "dark" : "light";
  show({ theme, bsTheme: theme });
  localStorage.setItem("theme", theme);
  nameToggle();
}

/** Changes this page, and the frame in which the start page shows how the server is doing: empty while that loads. */
function show(look: Record<string, string>): void {
  const frame = document.querySelector<HTMLIFrameElement>("#monitor-iframe");
  Object.assign(root, look);
  Object.assign(frame?.contentDocument?.documentElement?.dataset ?? {}, look);
}

function nameToggle(): void {
  const { darkThemeActivate, lightThemeActivate } = LANG_FILE.theme;
  const name = document.querySelector("#j-dark-toggle span");
  if (name) name.textContent = root.theme === "dark" ? lightThemeActivate : darkThemeActivate;
}
