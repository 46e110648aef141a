/*
 * Lets the console page fetch the lines so far, which also starts the later batches that onLines
 * hands over.
 */
import { contextBridge, ipcRenderer } from "electron";
import { CONSOLE_HISTORY, CONSOLE_LINES, type ConsoleLine } from "./messages.ts";

contextBridge.exposeInMainWorld("vemoConsole", {
  getLines: (): Promise<ConsoleLine[]> => ipcRenderer.invoke(CONSOLE_HISTORY),
  onLines(listener: (lines: ConsoleLine[]) => void): void {
    ipcRenderer.on(CONSOLE_LINES, (_event, lines) => listener(lines));
  },
});
