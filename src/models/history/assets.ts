/** The data of a message as the histories keep it. PINs stay out: the browser shows all of it. */
export function assetsText(data: unknown): string {
  return JSON.stringify(data, (key, value) => (key === "pinCode" ? undefined : value));
}

/** Early versions kept PINs, too. */
export function withoutPins(assets: string | null): string | null {
  return assets?.includes('"pinCode"') ? assetsText(JSON.parse(assets)) : assets;
}
