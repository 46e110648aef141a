import type { Models } from "../../models/registry.ts";
import { __ResponseAction } from "../global.ts";
import { ModuleLog } from "../moduleLog.ts";
import { labelled } from "../outcome.ts";
import type { MessageKey } from "../systemLogMessage.ts";

type Values = Record<string, unknown>;

/** What an import tells the system journal, and the histories of people and cards. */
export class ImportLog {
  private readonly log: ModuleLog;

  constructor(
    private readonly models: Pick<Models, "connection">,
    private readonly subModule: string,
    readonly login: string,
  ) {
    this.log = new ModuleLog("EXPORT_AND_IMPORT", login);
  }

  /** Tells of what is being stored once it's there. */
  journal(key: MessageKey, values: Values): void {
    this.models.connection.onceStored(() => this.log.journal(this.subModule, key, labelled(values)));
  }

  /** The console hears of it, too, because nobody waits for the end. */
  end(key: MessageKey, values: Values): void {
    this.log.report(this.subModule, key, labelled(values));
  }

  person(id: number, key: MessageKey, data: unknown): void {
    __ResponseAction.employeeLog(key, data, this.login, id);
  }

  card(id: number, key: MessageKey, data: unknown, holder: number | null = null): void {
    __ResponseAction.identifierLog(key, data, id, this.login, holder);
  }
}
