import { html, nothing } from "lit-html";
import { LANG_FILE, textUnder } from "../../../runtime/language.ts";
import { doorTimeText } from "../../../runtime/time.ts";
import { activeSwitch, iconButton, nameWithHelp, newcomerButtons } from "../../../widgets/cells.ts";
import { helpMark } from "../../../widgets/help.ts";
import { off } from "../../../widgets/off.ts";
import type { Column } from "../../../widgets/table.ts";
import { type ControllerRecord, GetControllerBusyText, isBusy, isRead, isReady } from "./record.ts";

export function controllerColumns(): Column<ControllerRecord>[] {
  const { converter, name, cards, state, options, controllers } = LANG_FILE;
  return [
    { name: "converterName", title: converter, class: "cell-converter", cell: converterCell },
    { name: "serial", title: controllers.serial, width: 7, class: "cell-serial", cell: serialCell },
    { name: "controllerName", title: name, class: "cell-name", cell: nameCell },
    { name: "identifier", title: cards, width: 8.75, class: "cell-cards", cell: cardsCell },
    { name: "status", title: state, class: "cell-state", cell: stateCell },
    { name: "active", title: controllers.activate, width: 5, class: "cell-switch", cell: switchCell },
    {
      name: "door",
      title: controllers.doors,
      isSortable: false,
      width: 6.5,
      class: "cell-doors j-btn-open-door",
      cell: doorButtons,
    },
    {
      name: "options",
      title: options,
      isSortable: false,
      width: 12.5,
      class: "cell-options",
      cell: optionButtons,
    },
  ];
}

function converterCell({ converter: { id, name, desc, type } }: ControllerRecord) {
  return html`
    <div class="cell-main">#${id} ${nameWithHelp(name ?? "", desc)}</div>
    <div>${type}</div>
  `;
}

function serialCell({ serial, firmwareVersion }: ControllerRecord) {
  return html`
    <div class="cell-main">s/n: ${serial}</div>
    <div>${LANG_FILE.firmwareVersion}: ${firmwareVersion}</div>
  `;
}

function nameCell(controller: ControllerRecord) {
  const { name, desc, type, flags, subFlags, modes } = controller;
  const wiegand = { true: " W", false: " D", undefined: "" }[String(flags?.isWeigandMode)];
  const extended = subFlags?.hasExtendedRequest ? "Ex" : "";
  return html`
    <div class="cell-main">${nameWithHelp(name ?? "-", desc)}</div>
    <div>
      ${type}${wiegand} ${extended}
      <span class="mode-name">${textUnder(LANG_FILE.controllers.blockMode, modes?.blockMode?.name)}</span>
    </div>
    ${modeIcons(controller)}
  `;
}

/** Black where something is on, red where the door is forced or left open. */
function modeIcons({ subFlags, modes }: ControllerRecord) {
  if (!subFlags?.hasBlockMode) return nothing;
  const { doorState, doorBlock, fireMode, securMode, lockState } = modes ?? {};
  const icon = (name: string, look: "on" | "alarm" | false | "") =>
    html`<i class="fe fe-${name} ${look ? `is-${look}` : ""}"></i>`;
  const isOn = (value: unknown) => Number(value) > 0;
  return html`
    <div class="mode-icons">
      ${icon(isOn(doorState) ? "door-open" : "door-closed", modes ? (isOn(doorBlock) ? "alarm" : "on") : "")}
      ${icon("flame", isOn(fireMode) && "on")}
      ${subFlags.hasExtendedRequest ? icon("shield", isOn(securMode) && "on") : nothing}
      ${icon("lock", isOn(lockState) && "alarm")}
    </div>
  `;
}

function cardsCell({ cardsQty, cardsMemorySize }: ControllerRecord) {
  return html`
    <div class="cell-main">${LANG_FILE.inSystem}: ${cardsQty}</div>
    <div>${LANG_FILE.maxQty}: ${cardsMemorySize}</div>
  `;
}

function stateCell({ status, busy, errorMsg, isStillLocked, time }: ControllerRecord) {
  const busyText = GetControllerBusyText(busy);
  const text = textUnder(LANG_FILE.controllerStatus, status) ?? status;
  return html`
    <div class="cell-main">
      <span data-tip=${busyText || nothing}>${text.toUpperCase()}</span> ${helpMark(errorMsg)}
    </div>
    ${isStillLocked ? html`<div class="still-locked">${LANG_FILE.controllers.stillLocked}</div>` : nothing}
    ${busyText ? html`<div>${busyText}</div>` : nothing}
    ${time ? html`<div>${doorTimeText(time.stamp)}</div>` : nothing}
  `;
}

function switchCell(controller: ControllerRecord) {
  if (!controller.inSystem) return nothing;
  return activeSwitch(LANG_FILE.controllers.activate, controller.state, isBusy(controller));
}

function doorButtons(controller: ControllerRecord) {
  if (!controller.inSystem) return nothing;
  const { door } = LANG_FILE.controllers;
  const button = (direction: "0" | "1", icon: string) => html`
    <button
      class="btn btn-icon j-btn-door"
      type="button"
      data-direction=${direction}
      aria-label=${door[direction]}
      data-tip
      ${off(!isReady(controller))}
    ><i class="fe ${icon}"></i></button>
  `;
  return html`${button("0", "fe-door-in")}${button("1", "fe-door-out")}`;
}

function optionButtons(controller: ControllerRecord) {
  const { del, controllers, optionsBtn } = LANG_FILE;
  if (!controller.inSystem) return isRead(controller) ? newcomerButtons(controllers.replace) : nothing;
  const isOff = isBusy(controller);
  return html`
    ${iconButton("j-btn-info", "eye", optionsBtn.infoController, isOff)}
    ${iconButton("j-btn-history", "history", optionsBtn.historyController, isOff)}
    ${iconButton("j-btn-firmware", "upload", optionsBtn.updateFirmware, !isReady(controller))}
    ${iconButton("j-del-conv-or-cont", "trash", del, isOff)}
  `;
}
