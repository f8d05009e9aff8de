import type { ArtifactFeedbackManifest, ArtifactField, ArtifactValue } from "./feedback-manifest.ts";
import type { ArtifactAnswer, ArtifactResponse } from "./feedback-response.ts";

// The artifact viewer uses these rules too: nothing here may need a library.

/** An id such as `constructor` names a question like any other. */
export function answerTo({ id }: ArtifactField, { answers }: Pick<ArtifactResponse, "answers">): ArtifactAnswer {
  return (Object.hasOwn(answers, id) && answers[id]) || { state: "unanswered" };
}

export function answeredState({ proposed }: ArtifactField, value: ArtifactValue): "confirmed" | "changed" {
  return JSON.stringify(value) === JSON.stringify(proposed) ? "confirmed" : "changed";
}

/** A value as the person reads it: by the labels of the options, with the unit. */
export function shownArtifactValue({ options = [], unit }: ArtifactField, value?: ArtifactValue): string {
  if (value === undefined || value === null) return "";
  const texts = [value].flat().map((item) => options.find(({ id }) => id === item)?.label ?? String(item));
  return texts.join(", ") + (unit ? ` ${unit}` : "");
}

/**
 * The response in words, for the thread and for the agent that revises the artifact. What agents and their pages wrote
 * stays on the line of its question, or it could add answers that the person never gave.
 */
export function artifactFeedbackSummary(manifest: ArtifactFeedbackManifest, response: ArtifactResponse): string {
  const lines = manifest.fields.map((field) =>
    listItem(`${onOneLine(field.label)}: ${outcomeOf(field, answerTo(field, response))}.`),
  );
  const comments = response.comments.map(({ section, quote = "", text }) => {
    const quoted = quote.trim() ? quote.trim().split("\n") : [];
    const comment = `Comment on ${onOneLine(section || "artifact")}: ${text}`;
    return listItem([comment, ...quoted.map((line) => `> ${line}`)].join("\n"));
  });
  return [...lines, ...comments, response.note.trim()].filter(Boolean).join("\n");
}

export const onOneLine = (text: string) => text.replace(/\s+/g, " ");

const listItem = (text: string) => text.replace(/^/gm, "  ").replace("  ", "- ");

function outcomeOf(field: ArtifactField, { state, value }: ArtifactAnswer): string {
  const proposal = onOneLine(shownArtifactValue(field, field.proposed));
  const answer = shownArtifactValue(field, value);
  switch (state) {
    case "unanswered":
      return proposal ? `Unanswered (proposal: ${proposal})` : "Unanswered";
    case "not-applicable":
      return "Not applicable";
    case "confirmed":
      return `${answer} (confirmed)`;
    case "changed":
      return proposal ? `${answer} (changed; previously ${proposal})` : answer;
  }
}
