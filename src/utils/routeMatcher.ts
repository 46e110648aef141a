/**
 * Finds what is laid down for a request: one value for each method and path pattern. Segments of a pattern that
 * begin with a colon stand for any value; all others have to be equal, letter case included.
 */
export class RouteMatcher<Value> {
  private readonly entries = new Map<string, { segments: string[]; value: Value }[]>();

  add(method: string, pattern: string, value: Value): this {
    const segments = pattern.split("/");
    const key = keyOf(method, segments);
    this.entries.set(key, [...(this.entries.get(key) ?? []), { segments, value }]);
    return this;
  }

  find(method: string, path: string): Value | undefined {
    const sent = path.split("/");
    const alike = this.entries.get(keyOf(method, sent));
    return alike?.find(({ segments }) => segments.every((segment, at) => fits(segment, sent[at])))?.value;
  }
}

function keyOf(method: string, segments: string[]): string {
  return `${method} ${segments.length}`;
}

function fits(segment: string, sent: string | undefined): boolean {
  return segment.startsWith(":") ? sent !== "" : segment === sent;
}
