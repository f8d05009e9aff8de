/** A frame as an engine's log gives it back: `data` is a run event or a marker object. */
export type LoggedFrame = { t: string; seq: unknown; data?: Record<string, unknown> };

type Numbered =
  | { kind: "raw"; engineSeq: number; payload: unknown }
  | { kind: "suspend"; checkpoint: unknown }
  | { kind: "oauthRefresh"; credentialId: string; payload: unknown }
  | { kind: "usage"; queryId: string; usage: unknown }
  | { kind: "span"; span: unknown }
  | { kind: "progress" }
  | { kind: "hostedSession"; session: { id: string; leg: number } }
  | { kind: "oauthBroken"; credentialId: string; reason: string }
  | { kind: "event"; event: unknown };

/** What an engine wrote, by its kind. `daemonSeq` is the frame's place in the log. */
export type RelayFrame = { kind: "hb" } | (Numbered & { daemonSeq: number });

/** Tells an event from each of the markers. Nothing for a frame of an unknown type. */
export function toRelayFrame({ t, seq, data = {} }: LoggedFrame): RelayFrame | null {
  if (t === "hb") return { kind: "hb" };
  return t === "event" ? { ...numbered(data), daemonSeq: Number(seq) } : null;
}

function numbered(data: Record<string, unknown>): Numbered {
  const has = (marker: string) => Object.hasOwn(data, marker);
  const text = (field: string) => String(data[field]);
  const { payload } = data;
  if (has("__engineRaw__")) return { kind: "raw", engineSeq: Number(data["seq"]), payload };
  if (has("__suspend__")) return { kind: "suspend", checkpoint: data["checkpoint"] };
  if (has("__oauthRefresh__")) return { kind: "oauthRefresh", credentialId: text("credentialId"), payload };
  if (has("__usage__")) return { kind: "usage", queryId: text("queryId"), usage: data["usage"] };
  if (has("__span__")) return { kind: "span", span: data["span"] };
  if (has("__progress__")) return { kind: "progress" };
  if (has("__hostedSession__")) return hostedSession(data["__hostedSession__"]);
  if (has("__oauthBroken__"))
    return { kind: "oauthBroken", credentialId: text("credentialId"), reason: text("reason") };
  return { kind: "event", event: data };
}

function hostedSession(value: unknown): Numbered {
  const { id, leg } = (value ?? {}) as { id?: unknown; leg?: unknown };
  return typeof id === "string" && Number.isSafeInteger(leg)
    ? { kind: "hostedSession", session: { id, leg: leg as number } }
    : { kind: "progress" };
}
