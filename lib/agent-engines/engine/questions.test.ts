/*
 * Checks with fake timers that a question nobody answers makes Questions call its pause callback
 * only once the registered work has settled, and that the call carries the token of the emitted
 * event with the tool call's name, arguments and id.
 */
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Answers } from "./answers.ts";
import { Questions } from "./questions.ts";
import { RunningWork } from "./running-work.ts";

test("a question that nobody answers pauses the run, but not before its work has ended", async () => {
  const path = join(await temporaryFolder(), "answers");
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  using answers = new Answers(path);
  const work = new RunningWork();
  const pause = vi.fn();
  const questions = new Questions({ answers, work, pause });
  const command = Promise.withResolvers<void>();
  work.add(command.promise);
  const events: TarnEvent[] = [];
  const emit = events.push.bind(events);
  const question = { ask: { prompt: "Which?" }, toolName: "AskUser", args: { prompt: "Which?" } };
  questions.ask(question, { id: "call-1", signal: new AbortController().signal, emit });

  // Ten minutes outlast the five that a question waits, so from here only the unsettled command
  // holds the pause back.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(events).toMatchObject([{ kind: "question.ask" }]);
  expect(pause).not.toHaveBeenCalled();
  command.resolve();
  // Advancing by nothing still lets the promise callbacks run that lie between the command's end
  // and the pause.
  await vi.advanceTimersByTimeAsync(0);
  expect(pause).toHaveBeenCalledExactlyOnceWith({
    token: (events[0] as Extract<TarnEvent, { kind: "question.ask" }>).data.token,
    toolName: "AskUser",
    args: { prompt: "Which?" },
    toolCallId: "call-1",
  });
});
