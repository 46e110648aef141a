/** What the login page asks and tells the shell, and what the console page asks and is told. */
export const STORED_LOGIN = "login:stored";
export const TYPED_LOGIN = "login:typed";
export const CONSOLE_HISTORY = "console:history";
export const CONSOLE_LINES = "console:lines";

export interface Login {
  login: string;
  password: string;
}

export interface ConsoleLine {
  /** Whether it belongs to the error output. */
  err: boolean;
  text: string;
}
