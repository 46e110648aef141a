import { html, nothing } from "lit-html";
import { LANG_FILE, textUnder } from "../../../runtime/language.ts";
import { trunc } from "../../../runtime/text.ts";
import { helpMark } from "../../../widgets/help.ts";
import { off } from "../../../widgets/off.ts";
import type { Column } from "../../../widgets/table.ts";
import { type ConverterRecord, isDeletable } from "./record.ts";

export function converterColumns(): Column<ConverterRecord>[] {
  const { name, line, state, options, firmwareVersion, client, converters } = LANG_FILE;
  const modes = LANG_FILE.converterModeNum;
  return [
    { name: "id", title: "#", class: "cell-id", cell: ({ id }) => id },
    {
      name: "name",
      title: name,
      class: "cell-name",
      cell: ({ name, desc, info, controllerQty }) => html`
        <div class="cell-main">${trunc(name || "--")} ${helpMark(desc && trunc(desc, 500))}</div>
        <div>${info.type}</div>
        <div>${converters.controller.qty}: ${controllerQty}</div>
      `,
    },
    {
      name: "serial",
      title: converters.serial,
      class: "cell-serial",
      cell: ({ info }) => html`
        <div class="cell-main">s/n: ${info.serial}</div>
        <div>${firmwareVersion}: ${info.firmwareVersion}</div>
      `,
    },
    {
      name: "ip",
      title: line,
      class: "cell-line",
      cell: ({ line: { address, port } }) =>
        html`<div class="cell-main">${address}${port ? `:${port}` : " "}</div>`,
    },
    {
      name: "interface",
      title: converters.mode,
      class: "cell-mode",
      cell: ({ info, line }) => html`
        <div class="cell-main">${textUnder(modes, info.mode) ?? modes.Unknown}</div>
        <div>${converters.typeConnecting}: ${line.type}</div>
      `,
    },
    {
      name: "status",
      title: state,
      class: "cell-state",
      cell: ({ status, line }) => html`
        <div class="cell-main">${textUnder(LANG_FILE.converterStatus, status)?.toUpperCase()}</div>
        ${line.type && line.type !== "SERIAL" ? html`<div>${client}: ${line.client}</div>` : nothing}
      `,
    },
    { name: "active", title: converters.activate, class: "cell-switch", cell: activeSwitch },
    { name: "options", title: options, isSortable: false, class: "cell-options", cell: buttons },
  ];
}

function activeSwitch({ inSystem, state }: ConverterRecord) {
  if (!inSystem) return nothing;
  return html`<label class="form-switch">
    <input
      class="form-check-input j-switch-state"
      type="checkbox"
      role="switch"
      aria-label=${LANG_FILE.converters.activate}
      .checked=${state === "ACTIVE"}
    />
  </label>`;
}

function buttons(converter: ConverterRecord) {
  const { add, edit, del, converters, optionsBtn } = LANG_FILE;
  if (!converter.inSystem)
    return html`
      <button class="btn btn-primary j-btn-add" type="button">${add}</button>
      <button class="btn j-btn-replace" type="button">${converters.replace}</button>
    `;
  return html`
    <button class="btn btn-icon j-btn-eye" type="button" aria-label=${optionsBtn.eyeControllers} data-tip>
      <i class="fe fe-eye"></i>
    </button>
    <button class="btn btn-icon j-btn-edit" type="button" aria-label=${edit} data-tip>
      <i class="fe fe-edit"></i>
    </button>
    <button class="btn btn-icon j-btn-firmware" type="button" aria-label=${optionsBtn.updateFirmware} data-tip disabled>
      <i class="fe fe-upload"></i>
    </button>
    <button
      class="btn btn-icon j-del-conv-or-cont"
      type="button"
      aria-label=${del}
      data-tip
      ${off(!isDeletable(converter))}
    >
      <i class="fe fe-trash"></i>
    </button>
  `;
}
