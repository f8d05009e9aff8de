/*
 * Checks how toRelayFrame sorts an engine's frames by the marker in their data, and what it makes
 * of malformed ones.
 */
import { expect, test } from "vitest";
import { toRelayFrame } from "./relay-frame.ts";

const session = (leg: unknown) => ({ __hostedSession__: { id: "s", leg } });

// Loose values are normalised: query id 5 becomes "5" and seq "3" becomes 3. A session with leg
// 1.5, or none at all, counts as mere progress.
test.each([
  [
    { kind: "status", data: { label: "Reading" } },
    { kind: "event", event: { kind: "status", data: { label: "Reading" } } },
  ],
  [
    { __usage__: true, __span__: 1, queryId: 5, usage: {} },
    { kind: "usage", queryId: "5", usage: {} },
  ],
  [
    { __suspend__: true, checkpoint: { ask: {} } },
    { kind: "suspend", checkpoint: { ask: {} } },
  ],
  [
    { __engineRaw__: true, seq: "3", payload: "x" },
    { kind: "raw", engineSeq: 3, payload: "x" },
  ],
  [session(2), { kind: "hostedSession", session: { id: "s", leg: 2 } }],
  [session(1.5), { kind: "progress" }],
  [{ __hostedSession__: null }, { kind: "progress" }],
])("%j is told by its marker", (data, frame) => {
  expect(toRelayFrame({ t: "event", seq: 7, data })).toEqual({ ...frame, daemonSeq: 7 });
});

// The heartbeat's seq is not passed on as daemonSeq, unlike in the frames above.
test("a heartbeat is no more than that, and an unknown frame is nothing", () => {
  expect([toRelayFrame({ t: "hb", seq: 1 }), toRelayFrame({ t: "exit", seq: 1 })]).toEqual([{ kind: "hb" }, null]);
});
