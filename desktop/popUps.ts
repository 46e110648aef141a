import type { Runtime, ShellWindow } from "./runtime.ts";

/** Windows that pages open: the server's own in the shell, other sites in the system browser, nothing else. */
export class PopUps {
  /** They haven't shown a page yet, and never will when they were opened for a download. */
  private readonly empty = new Set<ShellWindow>();

  constructor(
    private readonly runtime: Runtime,
    private readonly isOwnPage: (address: string) => boolean,
  ) {}

  init(): void {
    this.runtime.onDownloadEnd((window) => {
      if (this.empty.has(window)) window.close();
    });
  }

  watchWindow(window: ShellWindow): void {
    window.onPopUp(
      (address) => this.isAllowed(address),
      (opened) => {
        this.empty.add(opened);
        opened.onNavigation((address) => this.isOwnPage(address) && this.empty.delete(opened));
        opened.onClosed(() => this.empty.delete(opened));
        this.watchWindow(opened);
      },
    );
  }

  private isAllowed(address: string): boolean {
    if (this.isOwnPage(address)) return true;
    if (/^https?:/i.test(address)) this.runtime.openInBrowser(address).catch(console.error);
    return false;
  }
}
