/*
 * Defines the tools for a thread's recap, title and images, and the one that hands a message to
 * the main thread. The schemas check and tidy the arguments, and apart from the recap no tool has
 * code of its own. Saving a recap takes two asks in a fixed order, because the second needs the
 * number that the first one reserves.
 */
import { z } from "zod";
import { PLACEHOLDER_REFUSED, saysSomething } from "./placeholder.ts";
import type { ThreadTool } from "./tool.ts";

const MAX_RECAP = 1_800;
const MAX_TITLE = 120;

/**
 * Spreads the text so that code points are counted, not UTF-16 units: an emoji made of one
 * surrogate pair counts as 1, where `length` gives 2.
 */
export const recapTextSchema = z
  .string()
  .trim()
  .min(1)
  .refine((text) => [...text].length <= MAX_RECAP, `A recap has at most ${MAX_RECAP} characters.`);
const recapBody = z.object({ text: recapTextSchema.refine(saysSomething, PLACEHOLDER_REFUSED) });
export const saveRecapBody = recapBody.extend({ revision: z.int().min(1) });

/**
 * The limits stand behind the `pipe`, so they apply to the tidied title: "  Fix   login " becomes
 * "Fix login" and counts as 9.
 */
export const setTitleBody = z.object({
  title: z
    .string()
    .transform((title) => title.trim().replace(/\s+/g, " "))
    .pipe(z.string().min(1).max(MAX_TITLE)),
  expectedTitle: z.string().min(1).max(MAX_TITLE).describe("The present title, as `thread_get_info` tells it."),
});

export const viewAttachmentBody = z.object({
  filename: z.string().min(1).max(255).optional().describe("Without it you get all images of the current message."),
  url: z.string().min(1).max(500).optional().describe("The link of an image in the project's forum."),
});

/**
 * Strict: an unknown field fails the parse, where the other objects here would drop it.
 */
export const sendToMainThreadBody = z.strictObject({ message: z.string().trim().min(1).max(4_000) });

export const threadTools = {
  thread_get_info: {
    description:
      "Tells this thread's id, its title and who gave it, how the thread's workspace stands, and the branch with its commits.",
    input: z.object({}),
    route: "GET /api/thread-mcp/info",
    changes: "nothing",
  },
  save_thread_recap: {
    description: `Saves the thread's recap: what somebody reads who comes back after days. Write the whole recap anew, in at most ${MAX_RECAP} characters. It takes the place of what this turn saved before.`,
    input: recapBody,
    route: "POST /api/thread-mcp/save-thread-recap",
    changes: "records",
    // If reserving fails, the error ends the call before the text is sent.
    async call({ text }, ask) {
      // The number lets the later of two saves win, whichever arrives first.
      const { revision } = await ask({ reserve: true });
      return ask({ text, revision });
    },
  },
  set_thread_title: {
    description:
      "Gives the thread a better title: short, and about its purpose as a whole. A title that the person gave stays, and the answer then says so; do not try again.",
    input: setTitleBody,
    route: "POST /api/thread-mcp/set-thread-title",
    changes: "records",
  },
  view_attachment: {
    description:
      "Shows you images that were attached in this thread or in the project's forum. Use it when a message names an image that you cannot see.",
    input: viewAttachmentBody,
    route: "POST /api/thread-mcp/view-attachment",
    changes: "nothing",
  },
} satisfies Record<string, ThreadTool>;

export const contextualAskTools = {
  send_to_main_thread: {
    description:
      "Hands guidance from this side conversation to the agent that works in the main thread. Use it only when the person wants the work itself to change, and write everything that the other agent needs: it does not see this conversation.",
    input: sendToMainThreadBody,
    route: "POST /api/thread-mcp/send-to-main-thread",
    changes: "role",
  },
} satisfies Record<string, ThreadTool>;
