import { html, nothing } from "lit-html";
import { LANG_FILE, textUnder } from "../../../runtime/language.ts";
import { activeSwitch, iconButton, nameWithHelp, newcomerButtons } from "../../../widgets/cells.ts";
import type { Column } from "../../../widgets/table.ts";
import { IsFirmwareButtonAvailable } from "./firmware.ts";
import { type ConverterRecord, isDeletable } from "./record.ts";

export function converterColumns(): Column<ConverterRecord>[] {
  const { name, line, state, options, firmwareVersion, client, converters } = LANG_FILE;
  const modes = LANG_FILE.converterModeNum;
  return [
    { name: "id", title: "#", width: 4, class: "cell-id", cell: ({ id }) => id },
    {
      name: "name",
      title: name,
      class: "cell-name",
      cell: ({ name, desc, info, controllerQty }) => html`
        <div class="cell-main">${nameWithHelp(name || "--", desc)}</div>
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
    {
      name: "active",
      title: converters.activate,
      width: 5,
      class: "cell-switch",
      cell: ({ inSystem, state }) => (inSystem ? activeSwitch(converters.activate, state) : nothing),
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

function optionButtons(converter: ConverterRecord) {
  const { edit, del, converters, optionsBtn } = LANG_FILE;
  if (!converter.inSystem) return newcomerButtons(converters.replace);
  return html`
    ${iconButton("j-btn-eye", "eye", optionsBtn.eyeControllers)}
    ${iconButton("j-btn-edit", "edit", edit)}
    ${iconButton("j-btn-firmware", "upload", optionsBtn.updateFirmware, !IsFirmwareButtonAvailable(converter))}
    ${iconButton("j-del-conv-or-cont", "trash", del, !isDeletable(converter))}
  `;
}
