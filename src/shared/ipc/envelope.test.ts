import { describe, expect, test } from "vitest";
import { z } from "zod";
import { channelOf, replyEnvelope, UnavailableOperation } from "./envelope.ts";
import { CONTROLLER_CLOSE_MS, CONTROLLER_QUIT_MS, MAIN_QUIT_MS, QUIT_DOCKER_DRAIN_MS } from "./quit-budget.ts";

describe("reply envelope", () => {
  const envelope = replyEnvelope(z.strictObject({ count: z.int() }));
  const failure = (error: object) => ({ ok: false, error: { code: "failed", message: "It failed.", ...error } });

  test.each([
    ["a success with its value", { ok: true, value: { count: 1 } }, true],
    ["a success with a value of another shape", { ok: true, value: { count: "1" } }, false],
    ["a success with an extra field", { ok: true, value: { count: 1 }, at: 0 }, false],
    ["a failure", failure({ acceptance: "unknown" }), true],
    ["a failure with an extra field", failure({ stack: "" }), false],
    ["a failure of 4,096 characters", failure({ message: "x".repeat(4_096) }), true],
    ["a failure of 4,097 characters", failure({ message: "x".repeat(4_097) }), false],
  ])("%s", (_name, reply, fits) => {
    expect(envelope.safeParse(reply).success).toBe(fits);
  });

  test("a result that carries nothing needs no value", () => {
    expect(replyEnvelope(z.undefined().optional()).safeParse({ ok: true }).success).toBe(true);
  });
});

test("each operation has the one channel of its name", () => {
  expect(channelOf("app.controller.status")).toBe("tarn-local:app.controller.status");
});

test("an operation that is not offered says so in a sentence", () => {
  expect(new UnavailableOperation().message).toBe("This is not available in Tarnwick yet.");
});

test("the quit limits leave each layer time for the one inside", () => {
  expect([QUIT_DOCKER_DRAIN_MS, CONTROLLER_QUIT_MS, CONTROLLER_CLOSE_MS, MAIN_QUIT_MS]).toEqual([
    1_250, 8_250, 9_250, 11_250,
  ]);
});
