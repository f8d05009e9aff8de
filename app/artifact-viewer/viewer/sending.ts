import type { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import { artifactFeedbackSummary } from "#lib/web-artifacts/feedback-summary.ts";
import type { Draft } from "./draft.ts";
import { config, part } from "./page.ts";
import { reviewService } from "./review-service.ts";

type Options = {
  manifest: ArtifactFeedbackManifest;
  draft: Draft;
  /** Takes over what is not part of the draft yet. False when something of it is not valid. */
  complete(): boolean;
  sent(): void;
};

/** Shows the person their feedback in words before it goes to the thread. */
export function prepareSending({ manifest, draft, complete, sent }: Options): void {
  const dialog = part<HTMLDialogElement>("sending");
  const send = part<HTMLButtonElement>("send");
  /** Sending the same once more must not make a second comment. */
  let last = { id: "", content: "" };

  part("review").onclick = () => {
    if (!complete()) return;
    part("summary").textContent = artifactFeedbackSummary(manifest, draft.response);
    part("refused").textContent = "";
    dialog.showModal();
  };
  part("cancel").onclick = () => dialog.close();
  send.onclick = async () => {
    const intent = part<HTMLInputElement>("revise").checked ? "revise" : "comment";
    const content = JSON.stringify([intent, draft.response]);
    if (last.content !== content) last = { id: crypto.randomUUID(), content };
    send.disabled = true;
    part("refused").textContent = "";
    try {
      await draft.settled();
      const { id } = await reviewService.submit({ submissionId: last.id, response: draft.response, intent });
      last = { id: "", content: "" };
      draft.sent();
      dialog.close();
      part<HTMLAnchorElement>("sent-link").href = `${config.threadHref}#comment-${id}`;
      part("saved").textContent = "";
      sent();
    } catch (error) {
      part("refused").textContent = (error as Error).message;
      draft.changed();
    } finally {
      send.disabled = false;
    }
  };
}
