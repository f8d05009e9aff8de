/*
 * Sends 64,001 characters, one more than allowed, and expects both the full advice as the error
 * and no recorded "tarn.send" request, so the limit applies before the bridge is used.
 */
import { expect, test } from "vitest";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import { createTarnService } from "./tarn-service.ts";

test("a message that is too long is not sent, and the person reads what they can do", async () => {
  const bridge = scriptedBridge({});
  const message = { requestId: "9b2f6a10-0000-4000-8000-00000000000a", body: "x".repeat(64_001) };
  await expect(createTarnService(bridge).send(message)).rejects.toThrow(
    "A message to Tarn has at most 64,000 characters, and this one has 64,001. Shorten it, or attach a part as a file.",
  );
  expect(bridge.requests("tarn.send")).toEqual([]);
});
