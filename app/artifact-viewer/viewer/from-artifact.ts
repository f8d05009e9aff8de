import { isAllowedExternalUrl } from "#shared/links/external-link.ts";
import type { ArtifactMessage, MarkedPassage } from "../messages.ts";
import { toArtifactMessage } from "../messages.ts";
import { part } from "./page.ts";

const frame = part<HTMLIFrameElement>("artifact");

function onMessage(listener: (message: ArtifactMessage) => void): void {
  addEventListener("message", ({ data, source }) => {
    const message = source === frame.contentWindow ? toArtifactMessage(data) : null;
    if (message) listener(message);
  });
}

/** Offers to comment on a passage for as long as it is marked. */
export function followMarkedPassages(comment: (passage: MarkedPassage) => void): void {
  const offer = part<HTMLButtonElement>("comment-on");
  let marked: MarkedPassage | null = null;
  onMessage((message) => {
    if (message.type !== "tarn:marked-passage") return;
    marked = message;
    const { clientHeight, clientWidth } = frame;
    offer.hidden = !marked.text || marked.top < 0 || marked.top >= clientHeight;
    offer.style.top = `${Math.min(marked.top, clientHeight - offer.offsetHeight)}px`;
    offer.style.left = `${Math.max(0, Math.min(marked.right + 12, clientWidth - offer.offsetWidth - 12))}px`;
  });
  offer.onclick = () => {
    offer.hidden = true;
    if (marked) comment(marked);
  };
}

/**
 * A link out of the artifact opens only when the person presses it once more, here: the address could carry away what the
 * page knows. The bar is no place of the artifact, so that no click can be meant for both.
 */
export function offerLinks(): void {
  const link = part<HTMLAnchorElement>("outside");
  onMessage((message) => {
    if (message.type !== "tarn:link") return;
    const { url } = message;
    if (!isAllowedExternalUrl(url) && !url.startsWith(`${location.origin}/`)) return;
    link.href = url;
    link.textContent = `Open ${url}`;
    link.title = url;
    link.hidden = false;
  });
  link.addEventListener("click", () => {
    link.hidden = true;
  });
}
