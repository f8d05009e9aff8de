/*
 * Types into the prompt field of a long thread while a scripted answer grows in the same thread,
 * and takes the longest task of the window in that time. The stored runs are all brought onto the
 * page first, so that their loading is over before the look begins. Then a run is submitted, and a
 * typing loop goes on beside the look until that ends.
 */
import { randomUUID } from "node:crypto";
import type { Benchmark } from "./benchmark.ts";
import { longestTask } from "./longest-task.ts";
import { LOCAL_MODEL, scriptedApplication } from "./scripted-application.ts";

const TURNS = 300;
const LONGEST_WAIT_MS = 100;
const LOOK_MS = 20_000;

const part = (number: number) => `## Step ${number}

The storefront takes an order through **four steps**, and each of them may fail on its own. What came before it holds:

- the cart, with its \`order-${number}\`
- the address, which nobody types twice

\`\`\`ts
export const total${number} = sum(lines) + ${number}; // before taxes
\`\`\`

`;
/**
 * Steps 1 to 140, joined into one answer. Step 0 is kept for the stored runs.
 */
const ANSWER = Array.from({ length: 140 }, (_, index) => part(index + 1)).join("");

export const typingBesideAnswer: Benchmark = {
  name: `the longest that a key press waits beside a growing answer of ${ANSWER.length.toLocaleString("en")} characters and ${TURNS} runs, against ${LONGEST_WAIT_MS} ms`,
  limit: 1,
  async run() {
    const before = { turns: TURNS, answer: part(0) };
    await using application = await scriptedApplication(() => ({ text: ANSWER, paceMs: 2 }), before);
    const { page, invoke, devTools } = application;
    const [{ id: threadId }] = await invoke<[{ id: string }]>("threads.list", {});
    const button = (name: string) =>
      `[...document.querySelectorAll("button")].find((each) => each.textContent.trim() === "${name}")`;
    // The button has to be there before it can be clicked. The second call names the same path, so
    // the address does not change and only its wait counts: it lasts until at least 299 text parts
    // are on the page.
    await application.show(`#/thread/${threadId}`, button("Go to the start"));
    await page.run(`${button("Go to the start")}.click()`);
    await application.show(
      `#/thread/${threadId}`,
      `document.querySelectorAll('[data-chat-part-type="text"]').length >= ${TURNS - 1}`,
    );

    const intent = { prompt: "How does an order go through?", engineId: LOCAL_MODEL };
    await invoke("runs.submit", { threadId, runId: randomUUID(), intent });
    await page.run(`document.querySelector('[data-testid="prompt-composer"] [contenteditable]').focus()`);
    let isOver = false;
    // Not awaited here, because it has to run while the look goes on.
    const typing = (async () => {
      while (!isOver) {
        await page.type("and ");
        await new Promise((resolve) => setTimeout(resolve, 100));
      }
    })();
    const measured = await longestTask(devTools, LOOK_MS);
    // The loop sees this only after its current word and pause. It is awaited so that no typing is
    // left when the application closes at the end of the scope.
    isOver = true;
    await typing;
    return { measured, floor: LONGEST_WAIT_MS };
  },
};
