// An engine for tests. It does what the steps of its payload say (scripted-engine.ts has them), one after another, and
// then ends without a word. Told to stop, it ends as a real engine does.
"use strict";
const { spawn } = require("node:child_process");
const { readFileSync, writeSync } = require("node:fs");
const { setTimeout: wait } = require("node:timers/promises");

const BREATH_MS = 5;
const LOOK_FOR_ANSWERS_MS = 20;
/** Longer than any test, but not for ever: a test that is killed ends nothing. */
const ENDLESS_SECONDS = 900;

/**
 * Synchronous, so a frame is written before a process.exit() that follows it.
 */
const write = (frame) => writeSync(1, `${JSON.stringify(frame)}\n`);
const end = (frame) => {
  write(frame);
  process.exit();
};
/**
 * The result is spread last, so a step can replace the made-up usage, time and model.
 */
const endWith = (result) => {
  const usage = { inputTokens: 1, outputTokens: 1 };
  end({ kind: "done", data: { result: { usage, elapsedMs: 1, model: "scripted", ...result } } });
};
const fail = (code, message) => end({ kind: "error", data: { code, message } });
const stop = () => fail("CANCELLED", "Stopped.");
const ask = (token) => write({ kind: "question.ask", data: { token, prompt: `What about ${token}?` } });

/**
 * Set by main() from the payload before the first step, as answerTo() reads from it.
 */
let answerPath;
/** Waits for an answer whose token begins so. */
async function answerTo(token) {
  for (;;) {
    try {
      const answers = Object.entries(JSON.parse(readFileSync(answerPath, "utf8")));
      // Matches by prefix, so "background-now:" finds a token whose rest the script cannot know.
      const answer = answers.find(([name]) => name.startsWith(token))?.[1];
      if (answer) return answer;
    } catch (error) {
      // A missing file only means that nobody has answered yet. Other failures, broken JSON among
      // them, end the engine.
      if (error.code !== "ENOENT") throw error;
    }
    await wait(LOOK_FOR_ANSWERS_MS);
  }
}

const steps = {
  write,
  // Adds no line end, so a script can write half a frame or text that is no frame.
  writeText: (text) => writeSync(1, text),
  writeMany({ frame, times }) {
    for (let time = 0; time < times; time++) write(frame);
  },
  async speak(pieces) {
    for (let piece = 0; piece < pieces; piece++) {
      write({ kind: "message.part.delta", data: { partId: "p", delta: `${piece} ` } });
      await wait(BREATH_MS);
    }
  },
  warn: (text) => writeSync(2, text),
  async ask(token) {
    ask(token);
    write({ kind: "status", data: { label: JSON.stringify(await answerTo(token)) } });
  },
  async background(count) {
    await answerTo("background-now:");
    write({ kind: "status", data: { label: `Moved ${count} to the background` } });
  },
  // Asks, then exits with a checkpoint instead of waiting as the ask step does. The answer goes to
  // a later engine.
  pause(token) {
    ask(token);
    const question = { token, toolName: "AskUser", args: {}, toolCallId: `call-${token}` };
    end({ __suspend__: true, checkpoint: { ask: question, priorMessages: [] } });
  },
  done: (finalMessage) => endWith({ outcome: "done", finalMessage }),
  giveUp: (message) => endWith({ outcome: "error", error: { code: "SCRIPTED", message } }),
  fail: (message) => fail("SCRIPTED", message),
  exit: (code) => process.exit(code),
  async die(signal) {
    // Without its own listener the signal has its default effect, so SIGTERM kills instead of
    // reporting CANCELLED. The hang keeps further steps from running until the signal arrives.
    process.removeAllListeners(signal);
    process.kill(process.pid, signal);
    await steps.hang();
  },
  hang: () => wait(ENDLESS_SECONDS * 1_000),
  ignoreStop() {
    process.off("SIGTERM", stop);
    // A listener has to stay, since SIGTERM without any would end the process.
    process.on("SIGTERM", () => write({ kind: "status", data: { label: "Not yet." } }));
  },
  tellEnvironment: () => write({ kind: "status", data: { label: JSON.stringify(process.env) } }),
  startTool() {
    const tool = spawn("sleep", [`${ENDLESS_SECONDS}`], { stdio: "ignore" });
    // Tells the process id, so a test can check what becomes of the tool.
    write({ kind: "status", data: { label: `${tool.pid}` } });
  },
};

async function main() {
  process.on("SIGTERM", stop);
  let input = "";
  for await (const text of process.stdin.setEncoding("utf8")) input += text;
  // Its controller died while it wrote.
  if (!input.endsWith("\n")) fail("INCOMPLETE_PAYLOAD", "The engine got only a part of its work.");
  const payload = JSON.parse(input);
  answerPath = payload.answerPath;
  // Each key names an entry of steps and its value is the argument: { speak: 3 } and then { done:
  // "Hi" } writes three pieces before the result. Awaiting keeps that order.
  for (const step of payload.steps) for (const [name, value] of Object.entries(step)) await steps[name](value);
}

main();
