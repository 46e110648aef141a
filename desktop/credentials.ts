import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFile } from "../src/utils/replaceFile.ts";
import { type Login, STORED_LOGIN, TYPED_LOGIN } from "./bridges/messages.ts";
import type { Box, Runtime, ShellWindow } from "./runtime.ts";

const LOGIN_PAGE = "/login.html";
const SAVE = "Сохранить";

/** Where Linux has no secret store, secrets are encrypted with a key that everybody knows. */
const UNPROTECTED_STORE = "basic_text";

/** Remembers one login for the login page, and its password where the operating system can protect it. */
export class Credentials {
  /** Typed at the last submit of the login page. Nothing of it is stored unless the user agrees. */
  private candidate?: Login;

  constructor(
    private readonly runtime: Runtime,
    private readonly isOwnPage: (address: string) => boolean,
  ) {}

  /** Only the server's own pages are answered and heard. */
  init(): void {
    this.runtime.onRequest(STORED_LOGIN, (sender) => (this.isOwnPage(sender) ? this.load() : undefined));
    this.runtime.onMessage(TYPED_LOGIN, (sender, content) => {
      if (this.isOwnPage(sender) && isLogin(content)) this.candidate = content;
    });
  }

  /** A login has succeeded when the window leaves the login page for another one of the server's. */
  watchWindow(window: ShellWindow): void {
    window.onNavigation((address) => {
      if (!this.isOwnPage(address) || new URL(address).pathname === LOGIN_PAGE) return;
      const { candidate } = this;
      this.candidate = undefined;
      if (candidate) this.offerSave(window, candidate).catch(console.error);
    });
  }

  forget(): void {
    try {
      rmSync(this.credentialsFile, { force: true });
    } catch (error) {
      console.error(error);
    }
  }

  private get credentialsFile(): string {
    return join(this.runtime.settingsDirectory, "credentials.json");
  }

  private async offerSave(window: ShellWindow, candidate: Login): Promise<void> {
    const canEncrypt = await this.canEncrypt();
    const stored = await this.load();
    const isKnown = stored?.login === candidate.login;
    if (isKnown && (!canEncrypt || stored.password === candidate.password)) return;
    const { button } = await window.ask(saveBox(candidate.login, isKnown, canEncrypt));
    if (button === SAVE) await this.save(candidate, canEncrypt);
  }

  /** Answers nothing when no login is stored, or one that can't be decrypted any more. */
  private async load(): Promise<Login | undefined> {
    try {
      const { login = "", password } = JSON.parse(readFileSync(this.credentialsFile, "utf8"));
      if (!password || !(await this.canEncrypt())) return { login, password: "" };
      return { login, password: await this.runtime.secrets.decrypt(Buffer.from(password, "base64")) };
    } catch {
      return undefined;
    }
  }

  private async save({ login, password }: Login, canEncrypt: boolean): Promise<void> {
    const encrypted = canEncrypt ? await this.runtime.secrets.encrypt(password) : undefined;
    replaceFile(this.credentialsFile, JSON.stringify({ login, password: encrypted?.toString("base64") }));
  }

  private async canEncrypt(): Promise<boolean> {
    const { platform, secrets } = this.runtime;
    if (!(await secrets.isAvailable())) return false;
    return platform !== "linux" || secrets.store() !== UNPROTECTED_STORE;
  }
}

function isLogin(content: unknown): content is Login {
  const { login, password } = Object(content);
  return typeof login === "string" && typeof password === "string";
}

function saveBox(login: string, isKnown: boolean, canEncrypt: boolean): Box {
  const what = canEncrypt ? "логин и пароль" : "логин";
  return {
    kind: "question",
    title: "Tessaro",
    message: isKnown
      ? `Обновить сохранённый пароль для "${login}"?`
      : `Сохранить ${what} "${login}" для входа?`,
    detail: canEncrypt
      ? "Пароль будет зашифрован средствами операционной системы. Удалить сохранённые данные можно из меню в трее."
      : "Системное хранилище паролей недоступно, поэтому будет сохранён только логин.",
    buttons: [SAVE, "Не сохранять"],
  };
}
