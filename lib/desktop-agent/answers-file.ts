import { existsSync, readFileSync } from "node:fs";
import type { EngineAnswer } from "./engine-exchange.ts";
import { replaceFile } from "./replace-file.ts";

type Answers = Record<string, EngineAnswer>;

/** What an engine was answered, by token. The engine reads the same file. */
export function readAnswers(path: string): Answers {
  return existsSync(path) ? (JSON.parse(readFileSync(path, "utf8")) as Answers) : {};
}

/** Adds an answer. The first one to a token holds. */
export function addAnswer(path: string, token: string, answer: EngineAnswer): void {
  const answers = readAnswers(path);
  if (!Object.hasOwn(answers, token)) replaceFile(path, JSON.stringify({ ...answers, [token]: answer }));
}
