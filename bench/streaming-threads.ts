/*
 * Looks for the longest task of the window while many threads receive the same paced answer. The
 * threads start one after another, the last one is shown, and the look begins once enough answers
 * have been asked for. The other side of the comparison is a fixed number of milliseconds, not a
 * second measurement.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { Benchmark } from "./benchmark.ts";
import { longestTask } from "./longest-task.ts";
import { LOCAL_MODEL, scriptedApplication } from "./scripted-application.ts";

const THREADS = 20;
const LONGEST_FRAME_MS = 50;
const LOOK_MS = 10_000;

const PARAGRAPH = `The shoes of the **spring range** come in four widths, and \`sizes.ts\` knows all of them:

- narrow, for the boots
- wide, since the last survey

\`\`\`ts
export const widths = ["narrow", "usual", "wide", "extra wide"];
\`\`\`

`;
/** Two minutes of a quick model. */
const ANSWER = { text: PARAGRAPH.repeat(150), paceMs: 20 };

export const streamingThreads: Benchmark = {
  name: `the longest frame of the window while ${THREADS} threads stream at once, against ${LONGEST_FRAME_MS} ms`,
  limit: 1,
  async run() {
    // Counts the requests that reach the script. Those to /api/chat are answered before it and do
    // not count.
    let speaking = 0;
    await using application = await scriptedApplication(() => {
      speaking++;
      return ANSWER;
    });
    let threadId = "";
    for (let thread = 0; thread < THREADS; thread++)
      threadId = await application.startThread({ prompt: "Which widths are there?", engineId: LOCAL_MODEL });
    // The first code of a language also has its grammar read, with one thread as with many.
    const isColoured = `document.querySelector('[data-chat-part-type="text"] .text-code-string')`;
    await application.show(`#/thread/${threadId}`, isColoured);
    // Starting a thread does not mean that its answer has begun, so the look waits for the
    // twentieth request.
    while (speaking < THREADS) await delay(100);
    return { measured: await longestTask(application.devTools, LOOK_MS), floor: LONGEST_FRAME_MS };
  },
};
