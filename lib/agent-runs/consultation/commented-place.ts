import { quoted } from "#lib/quoted.ts";
import type { CommentLocation } from "#shared/comment-location.ts";
import { describeCommentLocation } from "./consultation-prompt.ts";

/** What a comment is about outside of the thread's messages, as it was kept with the comment. */
export function quoteCommentedPlace(place: Exclude<CommentLocation, { kind: "message" }>): string {
  switch (place.kind) {
    case "code": {
      const { file, nearbyText, selectedText } = place;
      const around = nearbyText && `\n\nThe lines around it:\n${quoted(nearbyText)}`;
      return `The comment is about this code of ${file}:\n${quoted(selectedText)}${around}`;
    }
    case "preview": {
      const { selector, steps, text, url } = place;
      const way = steps ? `\n\nHow the person came to this state of the page:\n${quoted(steps)}` : "";
      return `The comment is about an element of the previewed page ${url} with the selector ${selector} and this text:\n${quoted(text)}${way}`;
    }
    default:
      return `The comment is about ${describeCommentLocation(place)}.`;
  }
}
