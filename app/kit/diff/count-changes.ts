import { DiffModel } from "./diff-model.ts";

/** How many lines a file's diff adds and removes. */
export function countChanges(hunks: string): { additions: number; deletions: number } {
  const changes = DiffModel.read({ hunks }).blocks.filter((block) => block.kind === "change");
  return {
    additions: changes.reduce((total, { newCount }) => total + newCount, 0),
    deletions: changes.reduce((total, { oldCount }) => total + oldCount, 0),
  };
}
