/** A record of every exchange with the converters, which an administrator switches on for a while. */
export { resolveFile } from "./trace/files.ts";
export { isEnabled, start, status, stop, type TraceStatus, writeLine } from "./trace/trace.ts";
export { withTrace } from "./trace/tracedClient.ts";
