import { html, nothing } from "lit-html";
import { LANG_FILE, textUnder } from "../../../runtime/language.ts";
import { trunc } from "../../../runtime/text.ts";
import { doorTimeText } from "../../../runtime/time.ts";
import { helpMark } from "../../../widgets/help.ts";
import { off } from "../../../widgets/off.ts";
import type { Column } from "../../../widgets/table.ts";
import { type ControllerRecord, GetControllerBusyText, isRead, isReady } from "./record.ts";

export function controllerColumns(): Column<ControllerRecord>[] {
  const { converter, name, cards, state, options, controllers } = LANG_FILE;
  return [
    { name: "converterName", title: converter, class: "cell-converter", cell: converterCell },
    { name: "serial", title: controllers.serial, class: "cell-serial", cell: serialCell },
    { name: "controllerName", title: name, class: "cell-name", cell: nameCell },
    { name: "identifier", title: cards, class: "cell-cards", cell: cardsCell },
    { name: "status", title: state, class: "cell-state", cell: stateCell },
    { name: "active", title: controllers.activate, class: "cell-switch", cell: activeSwitch },
    { name: "door", title: controllers.doors, isSortable: false, class: "cell-doors", cell: doorButtons },
    { name: "options", title: options, isSortable: false, class: "cell-options", cell: optionButtons },
  ];
}

function converterCell({ converter: { id, name, desc, type } }: ControllerRecord) {
  return html`
    <div class="cell-main">#${id} ${trunc(name ?? "")} ${helpMark(desc && trunc(desc, 500))}</div>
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
    <div class="cell-main">${name === undefined ? "-" : trunc(name)} ${helpMark(desc && trunc(desc, 500))}</div>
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

function stateCell({ status = "", busy, errorMsg, time }: ControllerRecord) {
  const busyText = GetControllerBusyText(busy);
  const text = textUnder(LANG_FILE.controllerStatus, status) ?? status;
  return html`
    <div class="cell-main">
      <span data-tip=${busyText || nothing}>${text.toUpperCase()}</span> ${helpMark(errorMsg)}
    </div>
    ${busyText ? html`<div class="cell-busy">${busyText}</div>` : nothing}
    ${time ? html`<div class="cell-time">${doorTimeText(time.stamp)}</div>` : nothing}
  `;
}

function activeSwitch({ inSystem, state, busy }: ControllerRecord) {
  if (!inSystem) return nothing;
  return html`<label class="form-switch">
    <input
      class="form-check-input j-switch-state"
      type="checkbox"
      role="switch"
      aria-label=${LANG_FILE.controllers.activate}
      .checked=${state === "ACTIVE"}
      ${off(GetControllerBusyText(busy) !== "")}
    />
  </label>`;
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
  const { add, del, controllers, optionsBtn } = LANG_FILE;
  if (!controller.inSystem)
    return isRead(controller)
      ? html`
        <button class="btn btn-primary j-btn-add" type="button">${add}</button>
        <button class="btn j-btn-replace" type="button">${controllers.replace}</button>
      `
      : nothing;
  const isBusy = GetControllerBusyText(controller.busy) !== "";
  const button = (classes: string, icon: string, name: string, isOff = isBusy) => html`
    <button class="btn btn-icon ${classes}" type="button" aria-label=${name} data-tip ${off(isOff)}>
      <i class="fe ${icon}"></i>
    </button>
  `;
  return html`
    ${button("j-btn-info", "fe-eye", optionsBtn.infoController)}
    ${button("j-btn-history", "fe-history", optionsBtn.historyController)}
    ${button("j-btn-firmware", "fe-upload", optionsBtn.updateFirmware, true)}
    ${button("j-del-conv-or-cont", "fe-trash", del)}
  `;
}
