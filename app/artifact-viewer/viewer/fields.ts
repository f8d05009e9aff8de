/*
 * Draws one row for each field and switches it between its present answer and a form for another.
 * Every answer, whether confirmed, edited or left open, passes through the row's callback, which
 * stores it in the draft, reports the change and draws the row again. That redraw takes the form
 * out of the page, and saving open answers relies on it: a form still in the page after its submit
 * did not pass validation.
 */
import type { ArtifactField, ArtifactValue } from "#lib/web-artifacts/feedback-manifest.ts";
import type { ArtifactAnswer } from "#lib/web-artifacts/feedback-response.ts";
import { answeredState, answerTo, shownArtifactValue } from "#lib/web-artifacts/feedback-summary.ts";
import { answerEditor } from "./answer-editor.ts";
import type { Draft } from "./draft.ts";
import { button, make, part } from "./page.ts";

const TOUCHED = "touched";

/** Draws the agent's questions, each with what it proposes and what the person said to that. */
export function drawFields(fields: ArtifactField[], draft: Draft, changed: () => void): void {
  const rows = fields.flatMap((field, index) => {
    const row = make("li", { className: "asked" });
    const answer = (given: ArtifactAnswer) => {
      // Reached through the draft each time, because sending replaces the response object.
      draft.response.answers[field.id] = given;
      changed();
      drawRow(row, field, given, answer);
      // The redraw removed the button or form that had the focus, so the row's first button takes
      // it.
      row.querySelector("button")?.focus();
    };
    drawRow(row, field, answerTo(field, draft.response), answer);
    // A heading appears where the section differs from that of the field before. Sections A, A, B
    // give headings above the first and the third field; A, B, A gives three.
    const isNext = field.section && field.section !== fields[index - 1]?.section;
    return isNext ? [make("li", {}, make("h2", {}, field.section!)), row] : [row];
  });
  part("fields").replaceChildren(make("ul", {}, ...rows));
}

/** Saves what the person wrote in answers that are still open. False when they have to look at one of them again. */
export function saveAnswers(): boolean {
  // Forms opened but not changed are left alone, so that looking at one does not answer it.
  const forms = [...part("fields").querySelectorAll<HTMLFormElement>(`.${TOUCHED}`)];
  // Unlike submit(), this validates first and fires the submit event, whose handler has run by the
  // time the call returns.
  for (const form of forms) form.requestSubmit();
  return forms.every((form) => !form.isConnected);
}

type Answer = (given: ArtifactAnswer) => void;

function drawRow(row: HTMLElement, field: ArtifactField, { state, value }: ArtifactAnswer, answer: Answer): void {
  const { proposed } = field;
  const label = make("p", { className: "note quiet" }, field.label);
  // Only a missing value falls back to the proposed one: false, 0 and an empty text are answers
  // and stay.
  const change = (text: string) => button(text, () => edit(row, field, value ?? proposed, answer), "plain small");
  if (state === "unanswered") {
    // Offered only when something is proposed, which is what the assertion rests on.
    const confirm = button("Confirm", () => answer({ state: "confirmed", value: proposed! }));
    const choices = proposed === undefined ? [change("Answer")] : [confirm, change("Change")];
    row.replaceChildren(label, valueText(field, proposed), make("span", { className: "line" }, ...choices));
    return;
  }
  const isChanged = state === "changed";
  const shown = isChanged
    ? make("span", { className: "said" }, valueText(field, value), " ", make("s", {}, valueText(field, proposed)))
    : valueText(field, proposed);
  const done = { confirmed: "Confirmed", changed: "Changed", "not-applicable": "Not applicable" }[state];
  // An answer of not applicable holds no value, so editing it again starts from what was proposed.
  const again = button(done, () => edit(row, field, value ?? proposed, answer), "plain small quiet");
  again.title = "Answer again";
  row.replaceChildren(label, shown, again);
}

function edit(row: HTMLElement, field: ArtifactField, current: ArtifactValue | undefined, answer: Answer): void {
  const editor = answerEditor(field, current);
  const form = make(
    "form",
    { className: "editor" },
    editor.element,
    make(
      "span",
      { className: "line" },
      make("button", { className: "small" }, "Save"),
      button("Not applicable", () => answer({ state: "not-applicable" }), "plain small"),
      button("Leave open", () => answer({ state: "unanswered" }), "plain small"),
    ),
  );
  // Runs only once the browser finds the controls valid, as the editor's value needs.
  form.onsubmit = (event) => {
    event.preventDefault();
    const value = editor.value();
    answer({ state: answeredState(field, value), value });
  };
  // Catches typing and ticking as they bubble up, and the event that a ranking sends after a move.
  form.oninput = () => form.classList.add(TOUCHED);
  row.replaceChildren(make("p", { className: "note quiet" }, field.label), form);
  row.querySelector<HTMLElement>("input, textarea, button")?.focus();
}

function valueText(field: ArtifactField, value: ArtifactValue | undefined): HTMLElement {
  // The same words as on the editor's two choices.
  const text = typeof value === "boolean" ? (value ? "Yes" : "No") : shownArtifactValue(field, value);
  return make("span", {}, text);
}
