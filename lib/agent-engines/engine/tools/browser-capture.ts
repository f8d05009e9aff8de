/*
 * Gives the model two tools that drive one browser, BrowserScreenshot for a first look and
 * BrowserCapture for whole flows. Both run captureIn, which lets follow open the address, run the
 * steps and then the script, and afterwards takes the picture and the outline. What happens on the
 * way is gathered in a Course that follow fills as it goes, so a failure keeps everything up to
 * that point. The outcome splits in two: text and picture for the model, and media with the step
 * results for the transcript.
 */
import type { Browser } from "playwright-core";
import { z } from "zod";
import { elementSelectorSchema } from "#shared/browser-check.ts";
import { cutText } from "#shared/cut-text.ts";
import { PREVIEW_RESULT_LIMITS, type PreviewBrowserStepResult } from "#shared/preview-browser.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { ControllerChannel } from "../controller-channel.ts";
import type { ToolOutcome, ToolUse } from "../tool.ts";
import { CaptureBrowser } from "./browser/capture-browser.ts";
import { Film } from "./browser/film.ts";
import { locate } from "./browser/locate.ts";
import { runPageScript } from "./browser/page-script.ts";
import type { PageSession } from "./browser/page-session.ts";
import { captureStepSchema, claimOf, runStep } from "./browser/steps.ts";
import { mediaAddresses } from "./media-address.ts";
import { ReachableAddresses } from "./reachable-addresses.ts";
import { type ToolBody, type Toolkit, toolBody } from "./toolkit.ts";

const SETTLED = { quietMs: 300, mostMs: 2_000 };
const SCRIPT_TIMEOUT_MS = 5 * 60_000;
const JPEG = { type: "jpeg", quality: 80 } as const;

const captureSchema = z.object({
  url: z
    .url({ protocol: /^https?$/ })
    .optional()
    .describe("Where to begin. The page of the last call when left out."),
  steps: z.array(captureStepSchema).max(100).optional().describe("Run in order; the first failure ends them."),
  script: z
    .string()
    .optional()
    .describe(
      "Playwright code for what steps cannot say: loops, conditions, drag and drop, frames, popups. It runs after the steps, with `page`, `expect` and `console`; await every call on the page.",
    ),
  aria_scope: elementSelectorSchema.optional().describe("Limits the outline to one region of a large page."),
  clean_session: z.boolean().optional().describe("Begin as a new visitor, without cookies."),
  segment: z
    .string()
    .max(200)
    .optional()
    .describe("Names the scenario. All calls of one scenario carry the same name."),
  summary: z
    .string()
    .max(500)
    .optional()
    .describe("For a check of a change: one sentence on what the product now does."),
  record: z.boolean().optional().describe("Also makes a short silent clip, for a flow that is worth watching again."),
});
type Capture = z.infer<typeof captureSchema>;

/** What the transcript keeps of a step. The script counts as one, and so does each thing that it proved. */
type StepResult = Omit<PreviewBrowserStepResult, "index">;
/** What a call brought about, until it ended or failed. */
type Course = { steps: StepResult[]; values: string[]; note?: string };

export function browserTools(kit: Toolkit): Record<"BrowserScreenshot" | "BrowserCapture", ToolBody> {
  const { environment, ending, channel, payload, place, readOnlyShell, names } = kit;
  const { localPreviews, toolSurface } = payload.input;
  // A check in the person's folder has to look at what runs there as the run did that it checks.
  const isAtHome = (names.has("Bash") && !readOnlyShell) || toolSurface === "verify";
  // This machine is within reach only when the run works in a folder and isAtHome holds; a run
  // elsewhere does not get it even with a writing shell.
  const addresses = new ReachableAddresses({
    previewOrigins: localPreviews?.origins ?? [],
    channel,
    reachesThisMachine: place.kind === "folder" && isAtHome,
  });
  // Both tools share this one browser, so BrowserCapture can go on with the page that
  // BrowserScreenshot opened.
  const browser = new CaptureBrowser({ environment, addresses, ending });
  // BrowserScreenshot passes only a url. All other fields are then undefined, and the call comes
  // down to opening the page and showing it.
  const capture = (input: Capture, use: ToolUse) =>
    browser.use(input.clean_session ?? false, (session, program) =>
      captureIn(session, program, { input, use, channel }),
    );

  return {
    BrowserScreenshot: toolBody({
      description:
        "Opens an address in a browser of your own and shows you the page, with an outline of its elements. For a first look; to act or to check something use BrowserCapture.",
      input: z.object({ url: z.url({ protocol: /^https?$/ }) }),
      run: capture,
    }),
    BrowserCapture: toolBody({
      description:
        "Drives a page in a browser of your own, then shows you a picture and an outline in which `ref=e5` names an element for the next call. The person gets the pictures too. " +
        'Selectors are `ref=e5`, `text="Save"`, `role=button[name="Save"]` or CSS. ' +
        "Put a whole flow into one call: actions, and after each the assertion of what it must bring about, which waits by itself. " +
        "The page, its sign-in and its cookies stay from one call to the next.",
      input: captureSchema,
      run: capture,
    }),
  };
}

type Call = { input: Capture; use: ToolUse; channel: ControllerChannel | null };

async function captureIn(session: PageSession, browser: Browser, { input, use, channel }: Call): Promise<ToolOutcome> {
  // It may have waited for the page.
  use.signal.throwIfAborted();
  const { page } = session;
  // Drops the complaints from before this call, so that the text below reports only those that
  // came up during it.
  session.takeComplaints();
  const film = await Film.start(page, { browser, use, record: input.record ?? false });
  const course: Course = { steps: [], values: [] };
  // A failure is kept as a note instead of thrown, because the model learns most from the picture
  // and outline of the page where it happened. The note also decides ok.
  try {
    await follow(input, course, { session, browser, use });
  } catch (error) {
    course.note = reasonOf(error);
  }
  // A closed page can give neither picture nor outline, so here the failure is thrown after all,
  // with its own reason if there is one.
  if (page.isClosed()) throw new Error(course.note ?? "The page was closed.");
  await session.settle(SETTLED);
  const picture = await session.picture(JPEG);
  const recording = await film.end();
  const region = input.aria_scope ? locate(page, input.aria_scope) : page;
  // A failed outline becomes a line of text, since the picture and the results of the steps are
  // still worth having.
  const outline = await region.ariaSnapshot({ mode: "ai" }).catch((error) => `[No outline: ${reasonOf(error)}]`);

  const ok = course.note === undefined;
  const { segment, summary } = input;
  const media = {
    ...course,
    ok,
    screenshotJpegB64: picture,
    screenshotAttemptId: use.id,
    ...(segment && { segment }),
    ...(summary && { summary }),
    ...(recording && {
      recordingB64: recording.base64,
      recordingFormat: "webm",
      recordingDurationMs: recording.durationMs,
      recordingTruncated: recording.isTruncated,
    }),
  };
  // Null entries are filtered out below, while the empty string stays as a blank line before the
  // outline. A failed step is not listed with the others; the FAILED line already tells of it.
  const text = [
    `${await page.title()} (${page.url()})`,
    ok ? null : `FAILED. ${course.note}`,
    ...course.steps.map(({ kind, ok, detail }, index) => (ok && detail ? `${index + 1}. ${kind}: ${detail}` : null)),
    ...course.values,
    ...session.takeComplaints().map((complaint) => `[${complaint}]`),
    ...(await mediaAddresses(media, use, channel)),
    input.steps?.length === 1 && ok
      ? "[One step a call is slow. Put the next actions and their checks together.]"
      : null,
    "",
    outline,
  ];
  return {
    ok,
    content: [
      { type: "text", text: text.filter((line) => line !== null).join("\n") },
      { type: "image", mediaType: "image/jpeg", base64: picture },
    ],
    media,
  };
}

type Means = { session: PageSession; browser: Browser; use: ToolUse };

/**
 * Fills the course in place and throws at the first failure, so the caller still has the entries
 * and values from before it. The script does not run when a step has failed.
 */
async function follow(
  { url, steps = [], script }: Capture,
  course: Course,
  { session, browser, use }: Means,
): Promise<void> {
  if (url) await session.open(url);
  for (const [index, step] of steps.entries()) {
    use.signal.throwIfAborted();
    const { kind } = step;
    try {
      // The value is split off for the text that the model reads; the rest of what the step told
      // goes into its entry for the transcript.
      const { value, ...told } = await runStep(step, { session, page: session.page, signal: use.signal });
      course.steps.push({ kind, ok: true, ...told });
      if (value !== undefined) course.values.push(`${index + 1}. ${kind}: ${value}`);
    } catch (error) {
      // The entry also carries what the step claimed, so the transcript shows what was expected
      // beside what went wrong.
      course.steps.push({ kind, ok: false, error: reasonOf(error), ...claimOf(step) });
      // With two steps and a failure at index 0, left is 2 - 0 - 1 = 1. At the last step it is 0
      // and the sentence is dropped.
      const left = steps.length - index - 1;
      throw new Error(
        `Step ${index + 1} (${kind}): ${reasonOf(error)}${left > 0 ? `. The ${left} after it did not run` : ""}.`,
      );
    }
  }
  if (!script) return;
  // Whichever comes first ends the script: the end of the call or five minutes.
  const signal = AbortSignal.any([use.signal, timeLimit(SCRIPT_TIMEOUT_MS)]);
  // Called for each check of the script as it happens. A check without a failure counts as passed,
  // so the entries stand in the order in which the script made them.
  const onCheck = (detail: string, failure?: unknown) => {
    const error = failure === undefined ? {} : { error: reasonOf(failure) };
    course.steps.push({ kind: "assert", ok: failure === undefined, detail, ...error });
  };
  try {
    course.values.push(await runPageScript({ browser, page: session.page, script, signal, onCheck }));
  } catch (error) {
    // Comes after the entries of the checks. A script that succeeds adds no entry of its own, only
    // its value.
    course.steps.push({ kind: "script", ok: false, error: reasonOf(error) });
    throw new Error(`The script: ${reasonOf(error)}`);
  }
}

/** Without the colours and the long report of what was tried. */
function reasonOf(error: unknown): string {
  // Removes colour codes and the lines of a stack trace, then the prefix that page.evaluate puts
  // before an error from the page.
  const message = (error instanceof Error ? error.message : String(error))
    .replace(/\x1b\[\d+m|\n\s+at .*/g, "")
    .replace(/^page\.evaluate: (?:Error: )?/, "");
  // Of Playwright's call log only the last line stays, in brackets. "Timeout 100ms exceeded."
  // followed by a log that ends in "- waiting for x" becomes "Timeout 100ms exceeded. (waiting for
  // x)".
  const [reason = "", calls = ""] = message.split(/\n*Call log:\n/);
  const last = calls
    .trim()
    .split("\n")
    .at(-1)
    ?.replace(/^\s*-\s*/, "");
  return cutText(last ? `${reason.trim()} (${last})` : reason.trim(), PREVIEW_RESULT_LIMITS.line);
}
