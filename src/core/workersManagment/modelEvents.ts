import type { Models } from "../../models/registry.ts";
import type { MessageKey } from "../systemLogMessage.ts";
import { log } from "./log.ts";

interface Listener {
  /** A record has changed that the access rules are made from. */
  onRecord: () => void;
  /** The doors have to learn of it, too. Notice of it is stored. */
  onAccess: () => void;
}

/** Listens to the models until the returned function ends that. */
export function listenToModels(models: Models, { onRecord, onAccess }: Listener): () => void {
  const record = (subModule: string, key: MessageKey) => (event: string) => {
    log.console(subModule, key, `  EVENT: [${event}]  STATUS: [OK]`);
    onRecord();
  };

  const { Controller, Department, Employee, Entity, Identifier, Parameter, Period } = models;
  const every = ["CREATE", "UPDATE", "DELETE"] as const;
  const ofCards = [
    "IDENTIFIER_ASSIGN",
    "IDENTIFIER_UNASSIGN",
    "IDENTIFIER_UPDATE",
    "IDENTIFIER_DELETE",
  ] as const;
  const ends = [
    Employee.events.hear(every, record("ON_WORKER_CHANGE", "EMPLOYEE_CHANGE_STATUS")),
    Entity.events.hear(every, record("ON_ENTITY_CHANGE", "ENTITY_CHANGE_STATUS")),
    Department.events.hear(every, record("ON_DEPARTMENT_CHANGE", "DEPARTMENT_CHANGE_STATUS")),
    Identifier.events.hear(["UPDATE", "DELETE"], record("ON_IDENTIFIER_CHANGE", "IDENTIFIER_CHANGE_STATUS")),
    Identifier.events.hear(ofCards, onAccess),
    Employee.events.hear(["PARAMETER_UPDATE"], onAccess),
    Parameter.events.hear(["PARAMETER_UPDATE"], onAccess),
    Period.events.hear(["PERIOD_UPDATE"], onAccess),
    Controller.events.hear(["CONTROLLER_ASSIGN"], onAccess),
  ];
  return () => {
    for (const end of ends) end();
  };
}
