/*
 * Drives the sandbox's screen through an HTTP service, which is reached by running curl inside the
 * sandbox. A call sends its steps, even an empty list, then fetches a picture and, if one was
 * made, the video. The order matters, as the picture is to show the screen after the steps. The
 * model gets the service's answer as text beside the picture, and the media are also handed on
 * with the result.
 */
import { z } from "zod";
import type { Place } from "../place.ts";
import { mediaAddresses } from "./media-address.ts";
import { shellWords } from "./shell-words.ts";
import { type ToolBody, type Toolkit, toolBody } from "./toolkit.ts";

/**
 * Applies to a single request, not to the whole call. It has to leave room for long lists: 100
 * waits of 30 seconds would already take 50 minutes and exceed it.
 */
const STEPS_TIMEOUT_MS = 30 * 60_000;

const pointSchema = { x: z.number(), y: z.number() };
const stepSchema = z.discriminatedUnion("action", [
  z.object({ action: z.enum(["click", "double_click", "right_click", "move"]), ...pointSchema }),
  z.object({ action: z.literal("drag"), ...pointSchema, to_x: z.number(), to_y: z.number() }),
  z.object({ action: z.literal("type"), text: z.string().min(1) }),
  z.object({ action: z.literal("key"), keys: z.string().describe("As `Return` or `ctrl+a`.") }),
  z.object({
    action: z.literal("scroll"),
    direction: z.enum(["up", "down", "left", "right"]).optional(),
    amount: z.int().min(1).max(30).optional(),
    x: z.number().optional(),
    y: z.number().optional(),
  }),
  z.object({ action: z.literal("wait"), seconds: z.number().min(0).max(30).optional() }),
  z.object({
    action: z.literal("wait_window"),
    title: z.string().min(1).describe("A part of the window's title."),
    timeout: z.number().min(0.5).max(60).optional().describe("In seconds."),
  }),
]);

/**
 * Loose, so that fields not named here survive parsing and reach the model in the text.
 */
const answerSchema = z.looseObject({
  ok: z.boolean(),
  error: z.string().optional(),
  recording: z.object({ ok: z.boolean(), name: z.string().optional(), error: z.string().optional() }).optional(),
});

export function desktopCaptureTool({ place, channel }: Toolkit): ToolBody {
  return toolBody({
    description:
      "Looks at the sandbox's own screen, for programs that open windows, and drives mouse and keyboard there. Without steps it only looks. " +
      "Steps run in order and end at the first that fails; then comes a picture with the open windows. Points are pixels of that picture. " +
      "A click that hits nothing succeeds too, so judge by the picture.",
    input: z.object({
      steps: z.array(stepSchema).max(100).optional(),
      record: z.boolean().optional().describe("Also makes a video of the steps, which the person gets."),
      name: z
        .string()
        .regex(/^[\w.-]{1,80}$/)
        .optional()
        .describe("Names the video."),
    }),
    async run({ steps = [], record = false, name }, use) {
      const { signal } = use;
      const request = JSON.stringify({ steps, record, ...(name && { name }) });
      const answer = await ask(place, "/steps", signal, request);
      const result = answerSchema.parse(JSON.parse(answer.toString()));
      // An `error` at the top ends the call without a picture. An answer with `ok: false` and no
      // such error goes on, so the model can see the screen on which a step failed.
      if (result.error) throw new Error(result.error);
      const picture = (await ask(place, "/screenshot?format=jpeg", signal)).toString("base64");
      // The service's own file name is used for fetching, while the name from the input only
      // becomes the key of the recording. A failed recording leaves this without a name, and the
      // call goes on without a video.
      const file = result.recording?.ok && result.recording.name;
      const recording = file ? (await ask(place, `/recordings/${file}`, signal)).toString("base64") : null;
      const media = {
        ok: result.ok,
        screenshotJpegB64: picture,
        ...(recording && { recordingB64: recording, recordingFormat: "mp4", ...(name && { recordingKey: name }) }),
      };
      return {
        ok: result.ok,
        content: [
          { type: "text", text: [JSON.stringify(result), ...(await mediaAddresses(media, use, channel))].join("\n") },
          { type: "image", mediaType: "image/jpeg", base64: picture },
        ],
        media,
      };
    },
  });
}

/** Asks the desktop's control service, which only the container reaches. */
async function ask(place: Place, path: string, signal: AbortSignal, body?: string): Promise<Buffer> {
  // With a body, curl sends a POST and reads it from standard input, so long or oddly quoted steps
  // never become part of the shell command. Without one it is a plain GET.
  const send = body === undefined ? "" : "-H 'content-type: application/json' --data-binary @- ";
  // The escaped dollar sign leaves the variable to the shell in the sandbox, whose environment may
  // thus name another address.
  const command = `curl -sS ${send}"\${TARN_DESKTOP_URL:-http://127.0.0.1:6090}"${shellWords(path)}`;
  const end = await place.run(command, { signal, timeoutMs: STEPS_TIMEOUT_MS, stdin: body ?? "" });
  // Without a flag for it, curl ends with 0 whatever the HTTP status, so this says only that
  // something answered.
  if (end.exitCode === 0) return Buffer.from(end.stdout);
  throw new Error(
    "The sandbox has no screen that answers. The project's apps file must ask for a desktop, and the sandbox must run.",
  );
}
