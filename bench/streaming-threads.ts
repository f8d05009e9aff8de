import { setTimeout as delay } from "node:timers/promises";
import type { Benchmark } from "./benchmark.ts";
import { LOCAL_MODEL, type ScriptedApplication, scriptedApplication } from "./scripted-application.ts";

const THREADS = 20;
const LONGEST_FRAME_MS = 50;
const LOOKS = 4;
const LOOK_MS = 2_000;

const PARAGRAPH = `The shoes of the **spring range** come in four widths, and \`sizes.ts\` knows all of them:

- narrow, for the boots
- wide, since the last survey

\`\`\`ts
export const widths = ["narrow", "usual", "wide", "extra wide"];
\`\`\`

`;
/** Two minutes of a quick model. */
const ANSWER = { text: PARAGRAPH.repeat(150), paceMs: 20 };

/** Runs in a page: the longest time without a frame, in milliseconds. */
const LONGEST_FRAME = `new Promise((resolve) => {
  const start = performance.now();
  let [last, longest] = [start, 0];
  requestAnimationFrame(function frame(now) {
    longest = Math.max(longest, now - last);
    last = now;
    if (now - start < ${LOOK_MS}) requestAnimationFrame(frame);
    else resolve(Math.round(longest));
  });
})`;

export const streamingThreads: Benchmark = {
  name: `the longest frame while ${THREADS} threads stream at once, against ${LONGEST_FRAME_MS} ms or what one thread takes`,
  limit: 1,
  async run() {
    let speaking = 0;
    await using application = await scriptedApplication(() => {
      speaking++;
      return ANSWER;
    });
    await showStreaming(application);
    const one = await longestFrame(application);
    for (let thread = 2; thread < THREADS; thread++)
      await application.startThread({ prompt: "More", engineId: LOCAL_MODEL });
    await showStreaming(application);
    while (speaking < THREADS) await delay(100);
    return { measured: await longestFrame(application), floor: Math.max(LONGEST_FRAME_MS, one) };
  },
};

/** Starts a thread and looks at it while its model speaks. */
async function showStreaming(application: ScriptedApplication): Promise<void> {
  const threadId = await application.startThread({ prompt: "Which widths are there?", engineId: LOCAL_MODEL });
  await application.show(`#/thread/${threadId}`, `document.querySelector('[data-chat-part-type="text"] li')`);
}

/** Of the look that the machine disturbed least. */
async function longestFrame({ page }: ScriptedApplication): Promise<number> {
  const looks: number[] = [];
  for (let look = 0; look < LOOKS; look++) looks.push(await page.run(LONGEST_FRAME));
  return Math.min(...looks);
}
