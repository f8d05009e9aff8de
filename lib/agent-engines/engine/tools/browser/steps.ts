/*
 * Turns a described browser step into calls on a Playwright page. The schema defines which steps
 * exist, the step types derive from it, and a table holds one runner per kind. A step is looked up
 * by its kind, run with the session, page and abort signal of its context, and answered with what
 * there is to tell. Failure travels as a thrown error, while the wording of a check comes from the
 * step alone, so it can be had without running it.
 */
import type { Page } from "playwright-core";
import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import { PREVIEW_RESULT_LIMITS, previewBrowserStepSchema } from "#shared/preview-browser.ts";
import { sleep } from "#shared/waiting.ts";
import { locate, PATIENCE_MS } from "./locate.ts";
import type { PageSession } from "./page-session.ts";
import { describeState, holdState } from "./state-check.ts";

/**
 * Serves two ends: the silence that a wait for quiet asks for, and the length of a wait that names
 * neither time nor selector.
 */
const QUIET_MS = 500;

/**
 * Taken by position: the shared schema must keep the state check first and the text check second,
 * or the narration field would be removed from the wrong steps.
 */
const [stateCheck, textCheck, ...actions] = previewBrowserStepSchema.options;
/** Nobody speaks over the recordings that are made here. */
const NARRATION = { min_duration_ms: true } as const;

/** What the steps of the person's own preview know, and what only a browser of its own can have done to it. */
export const captureStepSchema = z.discriminatedUnion("kind", [
  stateCheck.omit(NARRATION).describe(stateCheck.description!),
  textCheck.omit(NARRATION),
  ...actions,
  z.object({
    kind: z.literal("setCookie"),
    name: z.string().min(1),
    value: z.string(),
    url: z.url().optional().describe("The page's own address when left out."),
  }),
  z.object({
    kind: z.literal("setStorage"),
    key: z.string().min(1),
    value: z.string(),
    area: z.enum(["local", "session"]).optional().describe("Local when left out."),
  }),
]);
export type CaptureStep = z.infer<typeof captureStepSchema>;
type StepOf<Kind extends CaptureStep["kind"]> = Extract<CaptureStep, { kind: Kind }>;

/** What there is to tell of a step that succeeded. */
export type StepOutcome = { detail?: string; value?: string };
export type StepContext = { session: PageSession; page: Page; signal: AbortSignal };

/**
 * The mapped type makes the compiler demand a runner for a newly added kind, and gives it the
 * fields of that kind only.
 */
type Runners = {
  [Kind in CaptureStep["kind"]]: (step: StepOf<Kind>, context: StepContext) => Promise<StepOutcome> | Promise<void>;
};

const RUNNERS: Runners = {
  // A relative address such as "/about" is resolved against the current page. If that cannot be
  // parsed, the text goes on unchanged.
  goto: ({ url }, { session, page }) => session.open(URL.parse(url, page.url())?.href ?? url),
  click: ({ selector }, { page }) => locate(page, selector).click(),
  type: ({ selector, value }, { page }) => locate(page, selector).fill(value),
  press: ({ keys }, { page }) => page.keyboard.press(keys),
  hover: ({ selector }, { page }) => locate(page, selector).hover(),
  focus: ({ selector }, { page }) => locate(page, selector).focus(),
  check: ({ selector, checked = true }, { page }) => locate(page, selector).setChecked(checked),
  async selectOption({ selector, value, label, index }, { page }) {
    // Fields are tested against undefined and not for truth, so an index of 0 still counts, and
    // what was left out does not appear as a key.
    const choice = {
      ...(value !== undefined && { value }),
      ...(label !== undefined && { label }),
      ...(index !== undefined && { index }),
    };
    await locate(page, selector).selectOption(choice);
  },
  async reload(_, { page }) {
    // Awaited without being returned: Playwright gives a response here, which is no step outcome
    // and would otherwise be spread into the result.
    await page.reload();
  },
  async goBack(_, { page }) {
    await page.goBack();
  },
  async wait({ selector, ms, for: wanted, quiet_ms }, { page, session, signal }) {
    // Quiet is looked at first, so a selector given with it has no effect. Here `ms` is the
    // longest wait, not its length.
    if (wanted === "quiet") return session.settle({ quietMs: quiet_ms ?? QUIET_MS, mostMs: ms ?? PATIENCE_MS });
    // The selector may name several things, of which one is to appear.
    const appearing = selector && locate(page, selector).filter({ visible: true }).first();
    // Here too `ms` is a limit, and the step ends as soon as something appears. Without a selector
    // it is the full time slept.
    if (appearing) return appearing.waitFor({ timeout: ms ?? PATIENCE_MS });
    await sleep(ms ?? QUIET_MS, signal);
  },
  async scroll({ selector, to, by = 0, by_x = 0 }, { page }) {
    const target = selector ? locate(page, selector) : page.locator(":root");
    // A selector alone brings the element into view. With a direction or distance it is the
    // element's own content that scrolls.
    if (selector && !to && !by && !by_x) return target.scrollIntoViewIfNeeded();
    // Playwright sends the function to the page as source, so it may use its two arguments and
    // nothing else from this module.
    await target.evaluate(scroll, { to, by, by_x });
  },
  async evaluate({ expression, result_limit = PREVIEW_RESULT_LIMITS.line }, { page }) {
    const value: unknown = await page.evaluate(expression);
    // Strings are shown without quotes. JSON has no form for undefined, for which `JSON.stringify`
    // returns undefined itself, hence the fallback word.
    const text = typeof value === "string" ? value : (JSON.stringify(value) ?? "undefined");
    return { value: cutText(text, result_limit) };
  },
  async assert({ text, selector, present = true, ms = PATIENCE_MS }, { page }) {
    const region = selector ? locate(page, selector) : page.locator("body");
    // `getByText` looks only inside the region. The second half covers a region that holds the
    // text itself, or has it spread over several children.
    const shown = region
      .getByText(text)
      .filter({ visible: true })
      .or(region.filter({ hasText: text, visible: true }));
    // The locator matches visible things only, so for `present: false` a text that is merely
    // hidden counts as detached. `first()` keeps several matches from being an error.
    await shown.first().waitFor({ state: present ? "visible" : "detached", timeout: ms });
  },
  async assert_state(check, { page, signal }) {
    await holdState(check, page, signal);
  },
  async setCookie({ name, value, url }, { page }) {
    await page.context().addCookies([{ name, value, url: url ?? page.url() }]);
  },
  async setStorage({ key, value, area = "local" }, { page }) {
    // The call is built as source text, and `JSON.stringify` keeps quotes and line breaks in the
    // key or value from ending the literal early. The schema limits `area` to two words, giving
    // `localStorage` or `sessionStorage`.
    await page.evaluate(`${area}Storage.setItem(${JSON.stringify(key)}, ${JSON.stringify(value)})`);
  },
};

/** Carries out one step, or throws why it could not. */
export async function runStep(step: CaptureStep, context: StepContext): Promise<StepOutcome> {
  // The compiler cannot see that the runner and the step share one kind. The lookup by `step.kind`
  // ensures it, so the cast is needed.
  const run = RUNNERS[step.kind] as (step: CaptureStep, context: StepContext) => Promise<StepOutcome> | Promise<void>;
  // Spreading the nothing that many runners return adds no fields. The claim comes last and would
  // win over a runner's own detail.
  return { ...(await run(step, context)), ...claimOf(step) };
}

/** What a check wants to be so, in the same words whether it is or not. */
export function claimOf(step: CaptureStep): StepOutcome {
  if (step.kind === "assert_state") return { detail: describeState(step) };
  if (step.kind !== "assert") return {};
  // A `present` that was left out means shown, the same default that the runner takes.
  return { detail: `"${step.text}" is ${step.present === false ? "not shown" : "shown"}` };
}

type Distance = { to: string | undefined; by: number; by_x: number };

/** Runs in the page. A root element stands for the page's own scrolling. */
function scroll(
  element: { scrollHeight: number; scrollWidth: number; scrollTo(to: object): void; scrollBy(by: object): void },
  { to, by, by_x }: Distance,
): void {
  if (to === "top") element.scrollTo({ top: 0 });
  else if (to === "bottom") element.scrollTo({ top: element.scrollHeight });
  else if (to === "left") element.scrollTo({ left: 0 });
  else if (to === "right") element.scrollTo({ left: element.scrollWidth });
  // Runs after a jump as well, so both add up: `top` with a `by` of 200 aims 200 pixels below the
  // top. Distances of 0 move nothing.
  element.scrollBy({ top: by, left: by_x });
}
