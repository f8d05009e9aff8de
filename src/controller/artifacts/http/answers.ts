/**
 * Builds the text and JSON answers, marked `no-store` so that no cache keeps them; `jsonError`
 * goes through `jsonAnswer` and gives its message under both `statusMessage` and `message`, for
 * readers of either field.
 */
export type HttpAnswer = { status: number; headers: Record<string, string>; body: string | Uint8Array };

export const textAnswer = (status: number, body: string): HttpAnswer => ({
  status,
  headers: { "content-type": "text/plain; charset=utf-8", "cache-control": "no-store" },
  body,
});

export const jsonAnswer = (status: number, body: unknown): HttpAnswer => ({
  status,
  headers: { "content-type": "application/json", "cache-control": "no-store" },
  body: JSON.stringify(body),
});

export const jsonError = (status: number, message: string): HttpAnswer =>
  jsonAnswer(status, { statusCode: status, statusMessage: message, message });
