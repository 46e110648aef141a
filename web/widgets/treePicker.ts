import { type Choice, Picker } from "./picker.ts";
import { treeChoices } from "./pickerRules.ts";
import type { PickerRecord, TreeObject, TreeRecord } from "./trees.ts";

interface Branch extends TreeRecord {
  color?: string | null;
}

/** A picker for departments or zones: a chosen one stands for all below it, which are then no longer on offer. */
export class TreePicker extends Picker {
  constructor(
    field: HTMLSelectElement | HTMLInputElement,
    /** All that the picker can offer. */
    readonly allDataInput: TreeObject<Branch>,
    onChange?: (value: string[]) => void,
  ) {
    super(field, {
      options: treeChoices(allDataInput, []).offered.map(choiceOf),
      onChange: () => onChangeOptions(this, () => onChange?.(this.value)),
    });
  }
}

/** Offers what the chosen ones leave. */
export function onChangeOptions(picker: TreePicker, callback?: (isDone: true) => void): void {
  const { offered, kept } = treeChoices(picker.allDataInput, picker.value);
  picker.select([]);
  picker.setOptions(offered.map(choiceOf));
  picker.select(kept);
  callback?.(true);
}

function choiceOf({ id, name, breadcrumb, color }: PickerRecord<Branch>): Choice {
  return { id, text: name, chosenText: breadcrumb.slice("->".length), colour: color ?? undefined };
}
