import "./index.css";
import { html, render } from "lit-html";
import { unsafeHTML } from "lit-html/directives/unsafe-html.js";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { isPage, ROLE_MENU } from "../../runtime/menu.ts";

interface Place {
  key: string;
  href: string;
  icon?: string;
}

document.addEventListener("lang-ready", () => {
  const box = document.querySelector<HTMLElement>(".j-start-pages");
  if (box) render(places().map(card), box);
});

/** The pages of the role's menu that exist, but for this one. */
function places(): Place[] {
  const entries = Object.entries(ROLE_MENU?.menu ?? {});
  return entries
    .flatMap(([key, { sub, href = "", icon }]) =>
      Object.entries(sub ?? { [key]: href }).map(([key, href]) => ({ key, href, icon })),
    )
    .filter(({ href }) => isPage(href) && href !== "/index.html");
}

function card({ key, href, icon }: Place) {
  return html`<a class="card start-page" href=${href}>${unsafeHTML(icon)}${textUnder(LANG_FILE.nav, key)}</a>`;
}
