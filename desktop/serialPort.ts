import type { SerialPort, ShellWindow } from "./runtime.ts";

/** Lets the user choose the port of the card reader, as browsers do in a list of their own. */
export async function chooseSerialPort(
  window: ShellWindow,
  ports: SerialPort[],
): Promise<string | undefined> {
  const labels = ports.map(({ name, device }) => (device ? `${name} (${device})` : name));
  const { button } = await window.ask({
    kind: "question",
    title: "Tessaro",
    message: ports.length > 0 ? "Выберите порт считывателя карт" : "Считыватель карт не найден",
    detail: ports.length > 0 ? undefined : "Подключите его к этому компьютеру и повторите попытку.",
    buttons: [...labels, "Отмена"],
  });
  return ports[labels.indexOf(button)]?.id;
}
