/*
 * Lets the model drive a preview through the run's channel. A request is posted to an internal
 * path, and the answer, typed by the shared schema, is split in two: the screenshot becomes an
 * image part, the rest a JSON text. Nothing about the page is kept here between calls.
 */
import { previewBrowserRequestSchema, previewBrowserResultSchema } from "#shared/preview-browser.ts";
import { reach } from "./sandbox.ts";
import { type ToolBody, type Toolkit, toolBody } from "./toolkit.ts";

/** The controller ends a command that nobody takes or answers before that. */
const TIMEOUT_MS = 240_000;

export function browserPreviewTool({ channel }: Toolkit): ToolBody {
  return toolBody({
    description:
      "Looks at and drives the Live Preview that the person has open beside this thread: their page, with its sign-in and state. " +
      "Use it when they ask about what they see there, or to show them something. For checks of your own use BrowserCapture, which disturbs nobody. " +
      "Gives the page's outline, in which `ref=…` names elements for later steps. Put an action and the check of its effect into one call.",
    input: previewBrowserRequestSchema,
    async run(request, { signal }) {
      const path = "/api/internal/preview-browser-command";
      const call = { signal, timeoutMs: TIMEOUT_MS };
      const answer = await reach(channel).post(path, { request }, previewBrowserResultSchema, call);
      const { screenshotJpegB64: base64, ...result } = answer;
      // Empty texts and lists are left out of what the model reads, while `false`, `0` and `null`
      // stay, since they say something. The `result` below still carries the empty fields.
      const told = Object.entries(result).filter(
        ([, value]) => value !== "" && !(Array.isArray(value) && value.length === 0),
      );
      return {
        ok: result.ok,
        content: [
          { type: "text", text: JSON.stringify(Object.fromEntries(told)) },
          ...(base64 ? [{ type: "image" as const, mediaType: "image/jpeg", base64 }] : []),
        ],
        result,
      };
    },
  });
}
