/** The language of the converters: what is written to their lines, and how their answers are read. */
export {
  CMD_TYPE,
  fillNVTpacket,
  getRandomPacketIdInt,
  INIT_MODEM_PAYLOAD,
  OP,
  SERCH_CMD,
} from "./protocol/commands.ts";
export { parseControllersList } from "./protocol/controllersList.ts";
export {
  type ConverterInfo,
  deviceText,
  parseConverterFullInfo,
  parseConverterSmallInfo,
} from "./protocol/converterInfo.ts";
export { describePacket } from "./protocol/describePacket.ts";
export { ErrorCodeNames, type ProtocolError } from "./protocol/errorCode.ts";
export { type IncomingDataPack, VantelIncomingPacket } from "./protocol/incomingPacket.ts";
export { buildFirmwareTcpPacket, firmwareTcpReplyBlockNo } from "./protocol/loaderPacket.ts";
export {
  addressOf,
  isRepeatable,
  type OutgoingDataPack,
  VantelOutgoingPacket,
} from "./protocol/outgoingPacket.ts";
export { isDamaged, linesOf, replyTo } from "./protocol/replyTo.ts";
export { HEADER_BYTE } from "./protocol/wire.ts";
