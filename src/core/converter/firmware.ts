/** The firmware update of the whole server: there is one at a time, and while it runs no converter is polled. */
export const firmwareGlobal: { updating: boolean; result: unknown } = { updating: false, result: null };
