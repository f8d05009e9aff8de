import type { RequestBody } from "#shared/preview-messages.ts";

const BODY_CAP = 100 * 1_024;

let count = 0;
export const nextRequestId = () => `r${++count}-${Date.now()}`;

export const truncate = (text: string) => (text.length > BODY_CAP ? `${text.slice(0, BODY_CAP)}…[truncated]` : text);

/** The text of a response, which stays unread itself. Only what is shown is ever held: some answers have no end. */
export async function readText(response: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  for await (const part of response.clone().body ?? []) {
    if (text.length <= BODY_CAP) text += decoder.decode(part, { stream: true });
  }
  return truncate(text);
}

/** As much as can be read of headers in any of the forms that a page may give. */
export function snapshotHeaders(headers: unknown): Record<string, string> {
  const snapshot: Record<string, string> = {};
  try {
    const isList = headers instanceof Headers || Array.isArray(headers);
    for (const [name, value] of isList ? headers : Object.entries(headers ?? {})) snapshot[name] = String(value);
  } catch {
    // The page's own call tells it what is wrong with them.
  }
  return snapshot;
}

export function requestBodyOf(body: unknown): RequestBody | null {
  if (body === null || body === undefined) return null;
  if (body instanceof FormData) {
    const entries = Array.from(body, ([name, value]): [string, string] => [
      name,
      typeof value === "string" ? value : `[Blob ${value.size}B]`,
    ]);
    return { kind: "formdata", entries };
  }
  if (body instanceof Blob) return { kind: "binary", size: body.size, type: body.type };
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) {
    return { kind: "binary", size: body.byteLength, type: "" };
  }
  return { kind: "text", text: truncate(textOf(body)) };
}

/** For a value that the page's own call may yet refuse. */
export function textOf(value: unknown): string {
  try {
    return String(value ?? "");
  } catch {
    return "";
  }
}
