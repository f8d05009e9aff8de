// The script of the page that shows an artifact. Without it the artifact is still there to be read.

import { answerTo } from "#lib/web-artifacts/feedback-summary.ts";
import type { ArtifactReview } from "#lib/web-artifacts/review.ts";
import { Comments } from "./comments.ts";
import { Draft } from "./draft.ts";
import { drawFields, saveAnswers } from "./fields.ts";
import { offerLinks } from "./from-artifact.ts";
import { drawHistory, hasEndedEarly, isAwaited, outcomeText } from "./history.ts";
import { config, part, viewerAddress } from "./page.ts";
import { reviewService } from "./review-service.ts";
import { prepareSending } from "./sending.ts";

const LOOK_AGAIN_MS = 2_000;
const WIDE = "(min-width: 768px)";
let nextLook: ReturnType<typeof setTimeout> | undefined;

/**
 * Each key is both a view's name and the id of its element; the value is the id of the button that
 * opens it.
 */
const views = { feedback: "feedback-tool", history: "history-tool" } as const;
type View = keyof typeof views;

/** Shows one of the panel's views, or closes it. */
function show(view: View | null): void {
  part("panel").hidden = view === null;
  for (const [name, tool] of Object.entries(views)) {
    // Not for display alone: the click handlers read it back to learn whether their view is open.
    part(tool).ariaPressed = String(name === view);
    if (view) part(name).hidden = name !== view;
  }
}

function followTheme(): void {
  const root = document.documentElement;
  part("theme").onclick = () => {
    // A theme set on the page wins; until then the system's preference counts, so the first press
    // already flips what the person sees.
    const isDark = root.dataset["theme"]
      ? root.dataset["theme"] === "dark"
      : matchMedia("(prefers-color-scheme: dark)").matches;
    root.dataset["theme"] = isDark ? "light" : "dark";
  };
}

/** Tells where the artifact stands, and looks again for as long as an agent may revise it. */
function follow(review: ArtifactReview, justSent: boolean): void {
  const { latestRevision, submissions } = review;
  const [newest] = submissions;
  const isRevised = latestRevision !== config.revision;
  // Shown whenever the artifact has a newer revision than the one in this page.
  part("earlier").hidden = !isRevised;
  drawHistory(review);
  // The notice first appears after sending. From then on its being visible is what has later looks
  // keep it up to date.
  if (newest && (justSent || !part("sent").hidden)) {
    // The newest version must stem from this very submission. A revision that came about otherwise
    // leaves the notice at "Feedback sent".
    const hasAnswer = isRevised && review.history[0]?.feedback_submission_id === newest.id;
    part("sent").hidden = false;
    part("sent-title").textContent = hasAnswer ? "The artifact was revised" : "Feedback sent";
    part("sent-text").textContent = hasAnswer ? "" : outcomeText(newest);
    part("sent-action").hidden = !hasAnswer;
  }
  // Feedback can be sent while a look is already planned; left in place, that one would run beside
  // the new one.
  clearTimeout(nextLook);
  // The person may have it tried again in the thread.
  const mayGoOn = submissions.some(isAwaited) || (newest && hasEndedEarly(newest));
  if (mayGoOn) nextLook = setTimeout(() => void lookAgain(false, review), LOOK_AGAIN_MS);
}

async function lookAgain(justSent: boolean, known: ArtifactReview): Promise<void> {
  // A failed read counts as no change, so a short outage does not end the looking.
  const review = await reviewService.read().catch(() => known);
  // Drawn anew the lists would lose the person's focus.
  const isSame =
    JSON.stringify([review.history, review.submissions]) === JSON.stringify([known.history, known.submissions]);
  // Follow is skipped, so the next look has to be planned here. Just after sending it runs even
  // for an unchanged review, since the notice must appear.
  if (isSame && !justSent) nextLook = setTimeout(() => void lookAgain(false, known), LOOK_AGAIN_MS);
  else follow(review, justSent);
}

async function start(): Promise<void> {
  // The theme and the links need nothing from the application, so they are set up before the read
  // that may fail.
  followTheme();
  offerLinks();
  const latest = viewerAddress();
  part<HTMLAnchorElement>("latest").href = latest;
  part("sent-action").textContent = "Open new version";
  part("sent-action").onclick = () => location.assign(latest);
  const review = await reviewService.read();
  const { feedback } = review.revision;
  const { fields } = feedback;
  const draft = new Draft(review.draft);
  const note = part<HTMLTextAreaElement>("note");

  const drawCount = () => {
    const answered = fields.filter((field) => answerTo(field, draft.response).state !== "unanswered").length;
    part("progress").textContent = fields.length > 0 ? `${answered}/${fields.length}` : "";
    part("answered").textContent = fields.length > 0 ? `${answered} of ${fields.length} answered` : "Feedback";
  };
  // Passed to the questions and the comments alike, so that every change updates the count and
  // plans a save.
  const changed = () => {
    drawCount();
    draft.changed();
  };
  const comments = new Comments(draft, { changed, openPanel: () => show("feedback") });
  // Also runs after sending, when the draft has a new response with an empty note and no comments.
  const draw = () => {
    note.value = draft.response.note;
    drawFields(fields, draft, changed);
    comments.draw();
    drawCount();
  };
  note.oninput = () => {
    draft.response.note = note.value;
    changed();
  };
  // Takes over a comment still in its form and answers still being edited. The comment is added
  // even if an answer turns out invalid; only the answers decide the result.
  const complete = () => {
    comments.add();
    return saveAnswers();
  };
  // The order matters: what is still in the forms enters the draft first, which plans a save after
  // a pause, and leaving then drops that pause and saves at once.
  addEventListener("pagehide", () => {
    complete();
    draft.leave();
  });
  prepareSending({
    manifest: feedback,
    draft,
    complete() {
      // What is not valid has to be in sight.
      show("feedback");
      return complete();
    },
    sent() {
      draw();
      // The review from the start serves as the known one, in case the new read fails.
      void lookAgain(true, review);
    },
  });
  draw();
  follow(review, false);

  // Pressing the button of the view that is open closes the panel; the other button switches
  // views.
  for (const [name, tool] of Object.entries(views))
    part(tool).onclick = () => show(part(tool).ariaPressed === "true" ? null : (name as View));
  part("close").onclick = () => show(null);
  // Revealed only now that the buttons have their handlers.
  part("tools").hidden = false;
  // Opens unasked only if there are questions and the window is at least 768px wide.
  if (fields.length > 0 && matchMedia(WIDE).matches) show("feedback");
}

// A failure to read the review ends up here, and its message takes the place of the text in the
// notice about an earlier version.
start().catch((error: Error) => {
  const notice = part("earlier");
  notice.textContent = error.message;
  notice.role = "alert";
  notice.hidden = false;
});
