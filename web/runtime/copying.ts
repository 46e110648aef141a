/** Puts a text on the clipboard, also on plain HTTP, where browsers have no interface for that. True when it's there. */
export function copyText(text: string): boolean {
  const opener = document.activeElement as HTMLElement | null;
  const field = document.createElement("textarea");
  field.value = text;
  field.readOnly = true;
  field.className = "visually-hidden";
  // Nothing outside of an open dialog can be selected.
  (document.querySelector("dialog:modal") ?? document.body).append(field);
  field.select();
  const isCopied = document.execCommand("copy");
  field.remove();
  opener?.focus();
  return isCopied;
}
