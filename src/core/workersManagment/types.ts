import type { WaitingChange } from "../../models/waitingAccessChange.ts";
import type { VantelDeviceMangager } from "../deviceManager.ts";

type CardRequests = VantelDeviceMangager["cards"];

/** What the controllers can be asked for. */
export type Doors = Pick<
  CardRequests,
  | "deleteActionOnQueue"
  | "findHolders"
  | "invokePushIdentifiersToControllers"
  | "invokeSmartSyncIdentifiers"
  | "invokeSmartSyncShcedule"
  | "pushAgain"
  | "repeatPushes"
>;

/** That something has happened to cards, rules or hours. */
export type Change = Omit<WaitingChange, "id">;
