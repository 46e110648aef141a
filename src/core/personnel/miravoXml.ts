import { XMLParser, XMLValidator } from "fast-xml-parser";
import { IdentifierModeFlags } from "../vantelTypes.ts";
import { type FileRecord, newCard } from "./workerRecord.ts";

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

/** Answers the departments of an export, each followed by its people, or nothing when it has none. */
export function workersOfMiravo(xml: string): FileRecord[] | undefined {
  if (XMLValidator.validate(xml) !== true) return undefined;
  const { Export } = parser.parse(xml) as { Export?: { Base?: { Group?: Group[] } } };
  return Export?.Base?.Group?.flatMap(({ Name: name = "", User: users = [] }) => [
    { newDepartment: name },
    ...users.map((user) => ({
      fullName: user.Name,
      shortName: "",
      position: user.Pos,
      accessTypeSource: "department",
      inGroup: false,
      isGuest: false,
      state: 1,
      department: { name },
      identifiers: (user.Card ?? []).map(({ Num = "" }) => ({
        ...newCard(numberOfKey(Num)),
        modeType: IdentifierModeFlags.SHORT,
      })),
    })),
  ]);
}

/** A key has its lowest byte first. Of the highest three, nothing is known to controllers that compare short numbers. */
function numberOfKey(key: string): string {
  const bytes = key.replace(/\s/g, "").match(/../g) ?? [];
  return bytes.reverse().join("").toUpperCase().slice(6);
}
