import { html, nothing } from "lit-html";
import type { ControllerParameters } from "../../../../src/routes/controllerSettings.ts";
import { find } from "../../../runtime/dom.ts";
import { Form, type Typed } from "../../../runtime/forms.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { anyText, shortText, ticked } from "../../../runtime/readers.ts";
import { doorTimeText, instantText } from "../../../runtime/time.ts";
import { nameWithHelp } from "../../../widgets/cells.ts";
import { TIMEZONE_FILE } from "../../../widgets/timeZones.ts";
import { blockModeSelect } from "./blockModes.ts";
import { lockTime } from "./lockTime.ts";
import { type ControllerRecord, GetControllerBusyText } from "./record.ts";

const DEFAULT_ZONE = 1;

type LockTime = keyof NonNullable<ControllerParameters["lockTimeParams"]>;

const statusLooks: Record<string, string> = {
  ONLINE: "is-good",
  OFFLINE: "is-warning",
  WAIT_REPAIR: "is-warning",
  DISACTIVE: "is-muted",
  ERROR: "is-bad",
};
const stateLooks: Record<string, string> = { ACTIVE: "is-good", DISACTIVE: "is-bad" };

/** Only times that the controller has just told may be written back into it. */
export function hasFreshLockTimes({ lockTimeParams, lockTimeParamsStale }: ControllerParameters): boolean {
  return lockTimeParams !== undefined && !lockTimeParamsStale;
}

/**
 * One line for each setting. What can be changed keeps what was typed, however often the rest is drawn anew with what the
 * list says now.
 */
export function settingsFields(parameters: ControllerParameters, now: ControllerRecord) {
  const { controllers, name, status, state, deviceTime, timezone, converter, desc } = LANG_FILE;
  const { cardsMemorySize, cardsQty, eventMemorySize, eventQty, firmwareVersion, time, lastConnected } = now;
  const { subFlags, modes, lockTimeParams } = parameters;
  const areTimesFresh = hasFreshLockTimes(parameters);
  const amount = (size: number | null | undefined, count: unknown) => (size ? `${size} / ${count ?? 0}` : "");
  const lockTimeField = (label: string, key: LockTime) =>
    field(
      label,
      html`
        <input
          class="form-control"
          name=${key}
          inputmode="decimal"
          autocomplete="off"
          .value=${String(lockTimeParams?.[key] ?? "")}
          ?disabled=${!areTimesFresh}
        />
      `,
    );

  return html`
    ${fact(controllers.typeControllers, parameters.type)}
    ${field(name, html`<input class="form-control" name="name" autocomplete="off" .value=${parameters.name ?? ""} />`)}
    ${fact(controllers.numControllers, parameters.serial)}
    ${fact(status, statusBadge(now))}
    ${fact(state, badge(stateLooks[now.state ?? ""], now.state ?? ""))}
    ${fact(controllers.cardCapacity, amount(cardsMemorySize, cardsQty))}
    ${fact(controllers.eventCapacity, amount(eventMemorySize, eventQty))}
    ${fact(controllers.versionProgram, firmwareVersion ? `v${firmwareVersion}` : "")}
    ${fact(deviceTime, time?.stamp ? doorTimeText(time.stamp) : "")}
    ${toggle(controllers.activeGeneralTime, "activeGeneralTime", parameters.activeGeneralTime, ActivationTimeZoneSelect)}
    ${field(timezone, zoneSelect(parameters))}
    ${lockTimeField(controllers.openTime, "lockOpenTime")}
    ${lockTimeField(controllers.waitOpenTime, "waitForOpenTime")}
    ${lockTimeField(controllers.waitCloseTime, "waitForLoseTime")}
    ${toggle(controllers.isInverseDirection, "isInverseDirection", parameters.isInverseDirection)}
    ${
      subFlags?.hasBlockMode && subFlags.hasExtendedRequest
        ? toggle(controllers.securMode, "securMode", modes?.securMode)
        : nothing
    }
    ${
      subFlags?.hasBlockMode
        ? field(controllers.blockMode.title, blockModeSelect("blockMode", modes?.blockMode?.code ?? 0))
        : nothing
    }
    ${fact(converter, converterText(parameters))}
    ${fact(controllers.timeConnected, lastConnected ? instantText(lastConnected) : "")}
    ${field(desc, html`<textarea class="form-control" name="desc" rows="3" .value=${parameters.desc ?? ""}></textarea>`)}
  `;
}

/** What can be changed. Block modes stand there only for a controller that has them. */
export const settingsForm = new Form(find(".j-controller-settings"), {
  name: shortText,
  desc: shortText,
  isInverseDirection: ticked,
  activeGeneralTime: ticked,
  utcTimeZoneId: Number,
  lockOpenTime: lockTime,
  waitForOpenTime: lockTime,
  waitForLoseTime: lockTime,
  securMode: ticked,
  blockMode: anyText,
});

/** What "Save" sends. What isn't on offer for this controller, or can't be told to it now, stays as it is. */
export function settingsOf(
  typed: Typed<typeof settingsForm>,
  parameters: ControllerParameters,
  changed: Set<string>,
) {
  const { lockOpenTime, waitForOpenTime, waitForLoseTime, securMode, blockMode, ...rest } = typed;
  const lockTimes = { lockOpenTime, waitForOpenTime, waitForLoseTime };
  return {
    ...rest,
    // The zones may not have come yet.
    utcTimeZoneId: rest.utcTimeZoneId || parameters.utcTimeZoneId,
    // The controller takes all three at once.
    lockTimeParams: chosenOf(lockTimes, changed) && lockTimes,
    modes: chosenOf({ securMode, blockMode }, changed),
  };
}

/** Those that were chosen here. The server sends a door only what it doesn't have. */
function chosenOf(settings: object, changed: Set<string>) {
  const chosen = Object.entries(settings).filter(([name]) => changed.has(name));
  return chosen.length > 0 ? Object.fromEntries(chosen) : undefined;
}

function fact(label: string, value: unknown) {
  return html`<div class="setting"><span class="form-label">${label}</span><div>${value}</div></div>`;
}

function statusBadge({ status, busy }: ControllerRecord) {
  const busyText = GetControllerBusyText(busy);
  return busyText ? badge("is-info", `${status} • ${busyText}`) : badge(statusLooks[status], status);
}

function badge(look = "", text = "") {
  return html`<span class="badge ${look}">${text}</span>`;
}

function converterText({ converter: { id, name, desc, type } }: ControllerParameters) {
  return html`
    <div>#${id} ${nameWithHelp(name ?? "", desc, 255)}</div>
    <div class="text-secondary">${type}</div>
  `;
}

function field(label: string, control: unknown) {
  return html`<label class="setting"><span class="form-label">${label}</span><div>${control}</div></label>`;
}

function toggle(label: string, name: string, isOn: unknown, onChange?: (event: Event) => void) {
  return field(
    label,
    html`<span class="form-switch">
      <input
        class="form-check-input"
        type="checkbox"
        role="switch"
        name=${name}
        .checked=${Number(isOn) > 0}
        @change=${onChange ?? nothing}
      />
    </span>`,
  );
}

function zoneSelect({ utcTimeZoneId, activeGeneralTime }: ControllerParameters) {
  const chosen = utcTimeZoneId || DEFAULT_ZONE;
  return html`
    <select class="form-select" name="utcTimeZoneId" ?disabled=${Boolean(activeGeneralTime)}>
      ${Object.values(TIMEZONE_FILE).map(
        ({ id, zoneName }) => html`<option value=${id} ?selected=${id === chosen}>${zoneName}</option>`,
      )}
    </select>
  `;
}

/** A controller on the time of the system has no zone of its own. */
function ActivationTimeZoneSelect({ target }: Event): void {
  const { checked, form } = target as HTMLInputElement;
  const zone = form?.querySelector<HTMLSelectElement>('[name="utcTimeZoneId"]');
  if (zone) zone.disabled = checked;
}
