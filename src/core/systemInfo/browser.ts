interface Browser {
  name: string;
  version: string;
}

/** The first marker that occurs names the browser. Its version begins so many characters after the marker. */
const browsers: [marker: string, name: string, offset: number][] = [
  ["OPR", "Opera", 4],
  ["Edg", "Microsoft Edge", 4],
  ["MSIE", "Microsoft Internet Explorer", 5],
  ["Chrome", "Google Chrome or Chromium", 7],
  ["Safari", "Safari", 7],
  ["Firefox", "Mozilla Firefox", 8],
];

export function getBrowserData(userAgent = ""): Browser {
  const [marker = "", name = "", offset = 0] = browsers.find(([mark]) => userAgent.includes(mark)) ?? [];
  if (!marker) return { name: "Unknown browser", version: "???" };
  const after = (text: string, distance: number) => userAgent.slice(userAgent.indexOf(text) + distance);
  const tellsVersion = ["OPR", "Safari"].includes(marker) && userAgent.includes("Version");
  const version = tellsVersion ? after("Version", 8) : after(marker, offset);
  return { name, version: marker === "Chrome" ? version.replace(/ .*/, "") : version };
}
