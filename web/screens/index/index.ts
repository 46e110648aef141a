interface Reply<T> {
  data: T;
}

async function get<T>(path: string): Promise<T> {
  const response = await fetch(path);
  const { data }: Reply<T> = await response.json();
  return data;
}

const language = navigator.language.startsWith("ru") ? "ru" : "en";
const [{ version }, texts] = await Promise.all([
  get<{ version: string }>("/version"),
  get<{ startPage: { about: string } }>(`/langs/${language}`),
]);

document.documentElement.lang = language;
show(".j-version", `v${version}`);
show(".j-about", texts.startPage.about);

function show(selector: string, text: string): void {
  const element = document.querySelector(selector);
  if (element) element.textContent = text;
}

export {};
