const place = /\{\{lang\.([\w.]+)\}\}/g;

/** Writes the dictionary into the places that markup leaves for it, such as `{{lang.nav.profile}}`. */
export function fillTemplate(root: Element, dictionary: object): void {
  const fill = (text: string) => text.replace(place, (_place, path) => templateText(dictionary, path));
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode(); node; node = nodes.nextNode()) {
    const holders = node instanceof Element ? [...node.attributes] : [node];
    for (const holder of holders)
      if (holder.nodeValue?.includes("{{")) holder.nodeValue = fill(holder.nodeValue);
  }
}

/** A missing text shows as "?". What should stand below a missing section shows as nothing. */
export function templateText(dictionary: object, path: string): string {
  let found: unknown = dictionary;
  for (const key of path.split("."))
    found = found instanceof Object ? (Object.hasOwn(found, key) ? found[key as never] : "?") : "";
  return typeof found === "string" ? found : "";
}
