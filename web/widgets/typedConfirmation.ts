/** Keeps a button grey and disabled until its field holds the word. */
export function askForWord(field: HTMLInputElement, button: HTMLButtonElement, word: string): void {
  const check = () => {
    const isTyped = field.value.trim() === word;
    button.disabled = !isTyped;
    button.classList.toggle("btn-danger", isTyped);
  };
  field.value = "";
  field.oninput = check;
  check();
}
