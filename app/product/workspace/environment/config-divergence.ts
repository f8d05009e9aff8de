/*
 * Sums up in one note how the repositories of a thread differ from their project's environment.
 * The repositories are grouped by status, and the first fitting case decides: unset together with
 * diverged, unset alone, diverged, then kept. `manualEdits` changes only the hint, by adding that
 * the configuration can also be edited by hand.
 */
import type { EnvConfigDivergence } from "#ipc/environment.ts";

/**
 * A null or missing divergence matches none of the statuses, so such a repository never adds to a
 * note.
 */
export type DivergentRepo = {
  displayName: string;
  envConfigDivergence?: { status: EnvConfigDivergence[number]["status"] } | null | undefined;
};

type Note = { tone: "attention" | "neutral"; title: string; body: string; hint: string };

/** What to say of a thread whose environment is not its project's; null when they are the same. */
export function configDivergenceNote(repos: readonly DivergentRepo[], manualEdits: boolean): Note | null {
  const namesOf = (status: EnvConfigDivergence[number]["status"]) => {
    const found = repos.filter(({ envConfigDivergence }) => envConfigDivergence?.status === status);
    // One match gives its name, two give "2 repos", and none gives undefined, which the branches
    // below read as "no such repository".
    return found.length > 1 ? `${found.length} repos` : found[0]?.displayName;
  };
  const unset = namesOf("project_unset");
  const diverged = namesOf("diverged");
  if (unset && diverged) {
    return {
      tone: "attention",
      title: "Environment configs need attention",
      body: `The setup for ${unset} lives only in this thread, while ${diverged} differs from the project default. New threads will not use either version shown here.`,
      hint: manualEdits
        ? "Ask Tarn to make them the project defaults, or edit them on the project's Configure page."
        : "Ask Tarn to make them the project defaults.",
    };
  }
  // In the singular, for the notes about one state. The mixed case above has returned with its own
  // plural hint.
  const hint = manualEdits
    ? "Ask Tarn to make it the project default, or edit it on the project's Configure page."
    : "Ask Tarn to make it the project default.";
  if (unset) {
    return {
      tone: "attention",
      title: "Environment not saved to the project",
      body: `The setup for ${unset} lives only in this thread — the project has no environment config, so new threads start with nothing running.`,
      hint,
    };
  }
  // Told only when nothing is unset or diverged. Beside either of those, kept repositories go
  // unmentioned. The hint is empty, as this note suggests no action.
  const kept = namesOf("kept");
  if (!diverged)
    return kept
      ? {
          tone: "neutral",
          title: "Environment differs from the project",
          body: `This thread keeps the environment config of the code that it started from for ${kept}. The project default, which new threads run, is another one.`,
          hint: "",
        }
      : null;
  // Unset repositories have returned above, so only diverged ones are described here.
  return {
    tone: "neutral",
    title: "Environment differs from the project",
    body: `This thread's environment config for ${diverged} differs from the project default, which new threads run.`,
    hint,
  };
}
