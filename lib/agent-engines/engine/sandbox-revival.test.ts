/*
 * Gives reviveSandbox scripted replies and checks both outcomes: it asks until no problem is left,
 * telling a repeated one once, or it gives up with advice for the person.
 */
import { expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { reviveSandbox } from "./sandbox-revival.ts";

const DOCKER = "Docker is not running. Start Docker, then check again.";

/**
 * Replies with the problems in order and then repeats the last one, so a list of one problem never
 * recovers.
 */
function revival(problems: (string | null)[]) {
  const told: unknown[] = [];
  const answers = [...problems];
  const giveUp = vi.fn();
  return {
    told,
    giveUp,
    options: {
      channel: { post: async () => ({ problem: answers.length > 1 ? answers.shift() : answers[0] }) as never },
      emit: ({ data }: TarnEvent) => void told.push(Object.values(data).join(": ")),
      giveUp,
      signal: new AbortController().signal,
    },
  };
}

test("a run waits for Docker, and says so once", async () => {
  vi.useFakeTimers();
  const { giveUp, options, told } = revival([DOCKER, DOCKER, null]);
  const revived = reviveSandbox(options);
  // Two of the three replies name a problem, so this runs through two retry pauses without really
  // waiting.
  await vi.runAllTimersAsync();
  vi.useRealTimers();
  await revived;
  expect(told).toEqual(["Starting the sandbox again", `Waiting for the sandbox: ${DOCKER}`]);
  expect(giveUp).not.toHaveBeenCalled();
});

test("a run whose sandbox stays away ends with what to do", async () => {
  const { giveUp, options } = revival([DOCKER]);
  await expect(reviveSandbox({ ...options, patienceMs: 0 })).rejects.toThrow(DOCKER);
  expect(giveUp).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/Start Docker.* Send a prompt to go on\.$/));
});
