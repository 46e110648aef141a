import { LANG_FILE } from "../../../runtime/language.ts";
import { openReplacement } from "../../../widgets/replacement.ts";
import { converters } from "./list.ts";

export function startConverterReplacement(): void {
  converters.onClick("j-btn-replace", (converter) =>
    openReplacement({
      id: "replace-converters-modal",
      texts: LANG_FILE.converters.replaceModal,
      found: converter.info,
      candidates: "converters/inSystem",
      // The list shows the change at its next reload.
      command: ({ id }) => ({ url: `converter/${id}/replace`, data: converter, message: null }),
    }),
  );
}
