import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Engine } from "../../src/models/database/connection.ts";
import { freePort } from "./freePort.ts";

/** Less than a test may take: a server that is given up must not stay behind. */
const START_LIMIT_MS = 50_000;
const ROOT_PASSWORD = "root password";

/** What users run, where it has just been built. The sources take a second longer to start. */
const { BUILT_SERVER } = process.env;
const PROGRAM = BUILT_SERVER ? [BUILT_SERVER] : ["--import", "tsx", "src/bin/www.ts"];

interface Options {
  engine?: Engine;
  config?: Record<string, unknown>;
  env?: NodeJS.ProcessEnv;
  /** What Node.js runs. */
  program?: string[];
}

/** The whole server as a process of its own, with its own data directory. */
export class TestServer {
  readonly dataDir = mkdtempSync(join(tmpdir(), "tessaro-server-"));
  readonly url: string;
  /** What it has printed since its last start. */
  output = "";
  private process?: ChildProcess;

  private constructor(
    port: number,
    config: Record<string, unknown>,
    private readonly env: NodeJS.ProcessEnv,
    private readonly program: string[],
  ) {
    this.url = `http://127.0.0.1:${port}`;
    writeFileSync(
      join(this.dataDir, "config.json"),
      JSON.stringify({ PORT: port, WS_PORT_START: 0, WS_PORT_END: 0, LOG_LANGUAGE: "en", ...config }),
    );
  }

  /** On SQLite unless a database is given. `config` adds to `config.json`, `env` to the environment. */
  static async start(options?: Options): Promise<TestServer> {
    const server = await TestServer.prepare(options);
    await server.start();
    return server;
  }

  /** One that hasn't been started yet. */
  static async prepare(options: Options = {}): Promise<TestServer> {
    const { engine, config = {}, env = {}, program = PROGRAM } = options;
    const database = engine ? databaseConfig(engine) : {};
    return new TestServer(await freePort(), { ...database, ...config }, env, program);
  }

  async start(): Promise<void> {
    this.output = "";
    this.process = this.spawn();
    for (const stream of [this.process.stdout, this.process.stderr])
      stream?.setEncoding("utf8").on("data", (text) => (this.output += text));
    const end = Date.now() + START_LIMIT_MS;
    while (!(await this.answers())) {
      if (this.process.exitCode !== null || Date.now() > end) {
        await this.remove();
        throw new Error(`The server didn't start:\n${this.output}`);
      }
      await delay(50);
    }
  }

  /** A process on the same port and data, which the caller ends. */
  spawn(): ChildProcess {
    return spawn(process.execPath, this.program, {
      env: {
        ...process.env,
        ENV_FILE: "build",
        APP_DATA_DIR: this.dataDir,
        ROOT_INITIAL_PASSWORD: ROOT_PASSWORD,
        // Servers side by side would find each other's converters.
        DEF_SERCH_INTEREVAL: "0",
        ...this.env,
      },
      stdio: ["ignore", "pipe", "pipe"],
    });
  }

  get pid(): number | undefined {
    return this.process?.pid;
  }

  /** With "SIGKILL" it ends as if the power had failed. */
  async stop(signal: NodeJS.Signals = "SIGTERM"): Promise<void> {
    const running = this.process;
    this.process = undefined;
    if (!running || running.exitCode !== null || running.signalCode !== null) return;
    running.kill(signal);
    await once(running, "exit");
  }

  async remove(): Promise<void> {
    await this.stop();
    rmSync(this.dataDir, { recursive: true, force: true });
  }

  /** A browser with an empty cookie store. */
  browser(): Browser {
    return new Browser(this.url);
  }

  async asRoot(): Promise<Browser> {
    const browser = this.browser();
    const { status } = await browser.logIn("root", ROOT_PASSWORD);
    if (status !== 200) throw new Error(`The administrator can't log in: ${status}`);
    return browser;
  }

  private async answers(): Promise<boolean> {
    const reply = await fetch(`${this.url}/version`).catch(() => undefined);
    return reply?.ok ?? false;
  }
}

interface Reply {
  status: number;
  headers: Headers;
  /** A record when it came as JSON, the bytes of a download, else text. */
  body: unknown;
}

/** Keeps cookies and follows no redirects. */
export class Browser {
  private readonly cookies = new Map<string, string>();

  constructor(private readonly url: string) {}

  get cookie(): string {
    return [...this.cookies].map((pair) => pair.join("=")).join("; ");
  }

  /** A text goes as it is, a form as a form, and everything else as JSON. */
  async send(
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<Reply> {
    const isForm = body instanceof FormData;
    const type = body !== undefined && !isForm && { "content-type": "application/json" };
    const reply = await fetch(this.url + path, {
      method,
      redirect: "manual",
      headers: { cookie: this.cookie, ...type, ...headers },
      body: isForm || typeof body === "string" ? body : JSON.stringify(body),
    });
    for (const line of reply.headers.getSetCookie()) {
      const [, name = "", value = ""] = /^([^=]+)=([^;]*)/.exec(line) ?? [];
      this.cookies.set(name, value);
    }
    const bytes = Buffer.from(await reply.arrayBuffer());
    const { status, headers: received } = reply;
    if (received.has("content-disposition")) return { status, headers: received, body: bytes };
    const text = bytes.toString();
    const isJson = received.get("content-type")?.includes("json");
    return { status, headers: received, body: isJson ? JSON.parse(text) : text };
  }

  get(path: string): Promise<Reply> {
    return this.send("GET", path);
  }

  logIn(login: string, password: string): Promise<Reply> {
    return this.send("POST", "/login", { login, password });
  }
}

function databaseConfig(engine: Engine): Record<string, unknown> {
  if (engine.dialect === "sqlite") return { DB_DIR: dirname(engine.storage) };
  const { host, port, database, username, password } = engine;
  return {
    DB_TYPE: "postgres",
    DB_HOST: host,
    DB_PORT: port,
    DB_NAME: database,
    DB_USER: username,
    DB_PASSWORD: password,
  };
}
