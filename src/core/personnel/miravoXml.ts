import { XMLParser, XMLValidator } from "fast-xml-parser";
import { IdentifierModeFlags } from "../vantelTypes.ts";
import { newCard, type WorkerRecord } from "./workerRecord.ts";

export interface DepartmentRecord {
  name: string;
  workers: WorkerRecord[];
}

interface Group {
  Name?: string;
  User?: { Name?: string; Pos?: string; Card?: { Num?: string }[] }[];
}

const parser = new XMLParser({
  ignoreAttributes: false,
  attributeNamePrefix: "",
  trimValues: false,
  htmlEntities: true,
  isArray: (name) => ["Group", "User", "Card"].includes(name),
});

/** The departments of an export, with their people. Nothing when it has none. */
export function departmentsOfMiravo(xml: string): DepartmentRecord[] | undefined {
  if (XMLValidator.validate(xml) !== true) return undefined;
  const { Export } = parser.parse(xml) as { Export?: { Base?: { Group?: Group[] } } };
  return Export?.Base?.Group?.map(({ Name: name = "", User: users = [] }) => ({
    name,
    workers: users.map((user) => ({
      fullName: user.Name,
      shortName: "",
      position: user.Pos,
      accessTypeSource: "department",
      inGroup: false,
      isGuest: false,
      state: 1,
      identifiers: (user.Card ?? []).map(({ Num = "" }) => ({
        ...newCard(numberOfKey(Num)),
        modeType: IdentifierModeFlags.SHORT,
      })),
    })),
  }));
}

/** A key has its lowest byte first. Of the highest three, nothing is known to controllers that compare short numbers. */
function numberOfKey(key: string): string {
  const bytes = key.replace(/\s/g, "").match(/../g) ?? [];
  return bytes.reverse().join("").toUpperCase().slice(6);
}
