/*
 * Checks the rewritten prompt together with the files that got no link. A name that stands only in
 * code leaves its file among the unlinked.
 */
import { expect, test } from "vitest";
import { withLinkedFiles } from "./linked-files.ts";

const shot = { id: "a", filename: "shot.png", mediaType: "image/png" };
const init = { id: "b", filename: "__init__.py", mediaType: "text/x-python" };
/**
 * The brackets in this name have to be escaped within the link's label, or they could end it
 * early.
 */
const odd = { id: "c", filename: "[x].bin", mediaType: "application/octet-stream" };
const LINK = "[Image 1: shot.png](attachment:a)";

// Each row holds the prompt, the expected text and the unlinked files.
test.each([
  ["Like [Image 1: shot.png], or [Image 1: shot.png].", `Like ${LINK}, or ${LINK}.`, [init, odd]],
  ["- See `[Image 1: shot.png]`", "- See `[Image 1: shot.png]`", [shot, init, odd]],
  [
    "```\n[Image 1: shot.png]\n```\n> [Image 1: shot.png]",
    `\`\`\`\n[Image 1: shot.png]\n\`\`\`\n> ${LINK}`,
    [init, odd],
  ],
  [
    "**[Text 1: __init__.py]** and [File 1: [x].bin]",
    "**[Text 1: __init__.py](attachment:b)** and [File 1: \\[x\\].bin](attachment:c)",
    [shot],
  ],
  ["No file.", "No file.", [shot, init, odd]],
])("%s", (prompt, text, unlinked) => {
  expect(withLinkedFiles(prompt, [shot, init, odd])).toEqual({ text, unlinked });
});
