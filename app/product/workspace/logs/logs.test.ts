import { expect, test } from "vitest";
import { logExcerptPrompt } from "./log-excerpt-prompt.ts";
import { setupLogToAnsi } from "./setup-log.ts";

test("the sandbox's marks between commands are lines for a person", () => {
  const log = [
    "@@TWK_SETUP_START 1",
    "@@TWK_CMD 1700000000000 npm run build \\\u001e-- --all",
    "built",
    "@@TWK_END 1700000001000 0 62000",
    "@@TWK_END 1700000001000 2 1000",
    "@@TWK_SETUP_END 1700000001000 0 63000",
    "@@TWK_SETUP_END 1700000001000 127 1000",
    "echo @@TWK_END 1 0 1",
    "@@TWK_END of the story",
  ];
  const drawn = setupLogToAnsi(log.join("\n")).replaceAll("\u001b", "");
  expect(drawn.replace(/\[2m[\d:]+.*?\[0m/, "[time]").split("\n")).toEqual([
    "",
    "",
    "[1;36m$ npm run build \\",
    "  -- --all[0m [time]",
    "built",
    "[2m↳ ok · 1m 02s[0m",
    "[1;31m↳ exit 2 · 1s[0m",
    "[1m■ finished in 1m 03s[0m",
    "[1m■ finished in 1s (exit 127)[0m",
    "echo @@TWK_END 1 0 1",
    "@@TWK_END of the story",
  ]);
});

test("a question about a log carries its end, from the start of a line, in a fence that it can't close", () => {
  const prompt = logExcerptPrompt({ label: "web", status: "up", text: "`````\n", selection: false });
  expect(prompt).toBe("# Log: web (up)\n\nFull log:\n\n``````text\n`````\n``````");
  expect(logExcerptPrompt({ label: "web", text: "a", selection: true })).toContain("# Log: web\n\nSelected lines:");

  const lines = Array.from({ length: 2_000 }, (_, line) => `line ${line}`.padEnd(10, "."));
  const kept = logExcerptPrompt({ label: "web", text: lines.join("\n"), selection: false }).split("\n");
  expect(kept[2]).toBe("Last 1454 lines:");
  expect(kept.slice(5, -1)).toEqual(lines.slice(-1_454));
});
