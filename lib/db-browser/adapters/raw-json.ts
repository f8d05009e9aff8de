/** A value that JSON.stringify writes as this text: a number with more digits than JavaScript holds. */
export const { rawJSON } = JSON as typeof JSON & { rawJSON(text: string): unknown };

/** Like JSON.parse, but written out again each number has the digits that it had. */
export function parseKeepingDigits(text: string): unknown {
  return JSON.parse(text, (_name, value: unknown, context?: { source?: string }) =>
    typeof value === "number" && context?.source !== undefined ? rawJSON(context.source) : value,
  );
}
