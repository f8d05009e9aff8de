/*
 * Checks the wording, tone and hint of the note for single, repeated and mixed states of
 * repositories.
 */
import { expect, test } from "vitest";
import { configDivergenceNote } from "./config-divergence.ts";

/**
 * Without a status the field is undefined, which stands for a repository that matches its project.
 */
const repo = (displayName: string, status?: "project_unset" | "diverged" | "kept") => ({
  displayName,
  envConfigDivergence: status && { status },
});

test("a thread's own environment is told with the repositories that have one", () => {
  const same = repo("web");
  const unset = repo("api", "project_unset");
  const diverged = repo("site", "diverged");
  expect(configDivergenceNote([same], true)).toBeNull();
  // Two repositories of one state are counted instead of named, and `web` is left out. Manual
  // edits add the second half of the hint.
  expect(configDivergenceNote([same, unset, unset], true)).toMatchObject({
    tone: "attention",
    body: expect.stringContaining("The setup for 2 repos lives only in this thread"),
    hint: expect.stringContaining("make it the project default, or edit it"),
  });
  expect(configDivergenceNote([diverged], false)).toMatchObject({
    tone: "neutral",
    body: expect.stringContaining("for site differs from the project default"),
    hint: "Ask Tarn to make it the project default.",
  });
  expect(configDivergenceNote([repo("web", "kept")], false)).toMatchObject({ hint: "" });
  // Both states at once share one note, with each repository named beside its own state.
  expect(configDivergenceNote([unset, diverged], false)).toMatchObject({
    title: "Environment configs need attention",
    body: expect.stringContaining("setup for api lives only in this thread, while site differs"),
    hint: "Ask Tarn to make them the project defaults.",
  });
});
