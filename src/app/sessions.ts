import { type SessionData, Store } from "express-session";

/** More than people use at a time. Programs that log in for each request would fill the memory. */
const MOST = 10_000;

/** Keeps in memory who is logged in. When there are too many, the session ends that was used the longest ago. */
export class Sessions extends Store {
  /** The sessions in the order of their last use. Each reader gets a record of its own. */
  private readonly kept = new Map<string, string>();

  constructor(private readonly most = MOST) {
    super();
  }

  has(id: string): boolean {
    return this.kept.has(id);
  }

  get(id: string, done: (error: unknown, session?: SessionData | null) => void): void {
    const stored = this.kept.get(id);
    if (stored) this.keep(id, stored);
    setImmediate(done, null, stored ? JSON.parse(stored) : null);
  }

  set(id: string, session: SessionData, done: (error?: unknown) => void = () => {}): void {
    this.keep(id, JSON.stringify(session));
    setImmediate(done);
  }

  destroy(id: string, done: (error?: unknown) => void = () => {}): void {
    this.kept.delete(id);
    setImmediate(done);
  }

  private keep(id: string, stored: string): void {
    this.kept.delete(id);
    this.kept.set(id, stored);
    const [oldest] = this.kept.keys();
    if (this.kept.size > this.most && oldest) this.kept.delete(oldest);
  }
}
