/*
 * Checks what a script expects by looking at the target until a look fits or time is up.
 * `holdExpectation` runs the loop; each look picks a table of matchers by the kind of target
 * (element, page or plain value), finds the matcher by its name and brings its answer into one
 * form: whether it holds, and what is there. Negation is left to the loop, so matchers know only
 * the positive case.
 */
import { isDeepStrictEqual } from "node:util";
import type { Locator, Page } from "playwright-core";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import { PATIENCE_MS } from "./locate.ts";

const SAMPLE_MS = 50;

/** What a script expects: of an element or a page within a while, of a plain value at once. */
export type Expectation = { target: unknown; matcher: string; args: unknown[]; isNot: boolean; signal: AbortSignal };

/** What is expected, in the same words whether it is so or not. */
export function expectationText({ target, matcher, args, isNot }: Expectation): string {
  const subject = isElement(target) || isPage(target) ? String(target).replace(/@.*$/, "") : inWords(target);
  // `expect(3).not.toBe(4)` reads `3 not toBe(4)`.
  return `${subject} ${isNot ? "not " : ""}${matcher}(${args.map(inWords).join(", ")})`;
}

/** Waits until it holds, or throws what is there instead. */
export async function holdExpectation(expectation: Expectation): Promise<void> {
  const { target, matcher, args, isNot, signal } = expectation;
  const late = timeLimit(isElement(target) || isPage(target) ? PATIENCE_MS : 0);
  for (;;) {
    const { holds, actual } = await look(target, matcher, args);
    // With `not` it waits for the opposite: `holds` must turn false. As this stands before the
    // time limit is looked at, what is so at the first look passes even with a limit of 0.
    if (holds !== isNot) return;
    if (late.aborted) throw new Error(`expected ${expectationText(expectation)}, but it is ${inWords(actual)}`);
    // At 50 ms a pause, 9 seconds allow for about 180 looks at most.
    await sleep(SAMPLE_MS, signal);
    signal.throwIfAborted();
  }
}

type Look = { holds: boolean; actual: unknown };

async function look(target: unknown, matcher: string, args: unknown[]): Promise<Look> {
  const matchers = isElement(target)
    ? elementMatchers(target)
    : isPage(target)
      ? pageMatchers(target)
      : valueMatchers(target);
  // Only a table's own names count, so `toString` or `constructor`, which objects inherit, are
  // refused like other unknown matchers.
  const match = Object.hasOwn(matchers, matcher) ? matchers[matcher] : undefined;
  if (!match) throw new Error(`expect has no ${matcher} here. It has: ${Object.keys(matchers).join(", ")}.`);
  const found = await match(...(args as never[]));
  return typeof found === "boolean" ? { holds: found, actual: found ? "so" : "not so" } : found;
}

type Matchers = Record<string, (...args: never[]) => Look | boolean | Promise<Look | boolean>>;
type Wanted = string | RegExp;

function elementMatchers(element: Locator): Matchers {
  // Playwright refuses to tell one state of several matches, so the first speaks for them.
  const first = element.first();
  const isThere = async () => (await element.count()) > 0;
  // Playwright's `isChecked` and its like wait for a missing element until they time out. Counting
  // first answers at once, and leaves the waiting to the loop.
  const whenThere = async (look: () => Promise<Look | boolean>) =>
    (await isThere()) ? look() : { holds: false, actual: "missing" };
  const texts = async () => (await element.allInnerTexts()).map(collapsed);
  const fitsTexts = (fits: (text: string, wanted: Wanted) => boolean) => async (wanted: Wanted | Wanted[]) => {
    const actual = await texts();
    const all = Array.isArray(wanted) ? wanted : [wanted];
    // Each element needs its own wanted text, in order. For elements `a b` and `c`,
    // `toContainText(["a", "c"])` holds, but `toContainText("a")` does not, as one text is wanted
    // and two are there.
    return { holds: actual.length === all.length && all.every((text, index) => fits(actual[index]!, text)), actual };
  };
  return {
    toBeVisible: () => first.isVisible(),
    toBeHidden: async () => !(await first.isVisible()),
    toBeAttached: isThere,
    toBeChecked: () => whenThere(() => first.isChecked()),
    toBeEnabled: () => whenThere(() => first.isEnabled()),
    toBeDisabled: () => whenThere(() => first.isDisabled()),
    toBeEditable: () => whenThere(() => first.isEditable()),
    toHaveText: fitsTexts((text, wanted) => fits(text, wanted, false)),
    toContainText: fitsTexts((text, wanted) => fits(text, wanted, true)),
    toHaveValue: (wanted: Wanted) => whenThere(async () => compared(await first.inputValue(), wanted)),
    toHaveAttribute: (name: string, wanted: Wanted) =>
      whenThere(async () => compared((await first.getAttribute(name)) ?? "missing", wanted ?? /^/)),
    // The whole attribute is compared: class `a b` is not `a`, but fits `/a/`.
    toHaveClass: (wanted: Wanted) => whenThere(async () => compared((await first.getAttribute("class")) ?? "", wanted)),
    toHaveCount: async (wanted: number) => {
      const actual = await element.count();
      return { holds: actual === wanted, actual };
    },
  };
}

const pageMatchers = (page: Page): Matchers => ({
  toHaveURL: (wanted: Wanted) => compared(page.url(), wanted),
  toHaveTitle: async (wanted: Wanted) => compared(await page.title(), wanted),
});

function valueMatchers(actual: unknown): Matchers {
  const is = (holds: boolean) => ({ holds, actual });
  return {
    toBe: (wanted: unknown) => is(Object.is(actual, wanted)),
    // Objects in a script's arguments are built anew on this side, so `toBe` can't match them by
    // identity; this compares their contents.
    toEqual: (wanted: unknown) => is(isDeepStrictEqual(actual, wanted)),
    toBeTruthy: () => is(Boolean(actual)),
    toBeFalsy: () => is(!actual),
    toBeNull: () => is(actual === null),
    toContain: (wanted: unknown) => is((actual as unknown[]).includes(wanted)),
    toMatch: (wanted: Wanted) => is(fits(String(actual), wanted, true)),
    toHaveLength: (wanted: number) => is((actual as unknown[]).length === wanted),
    toBeGreaterThan: (wanted: number) => is((actual as number) > wanted),
    toBeGreaterThanOrEqual: (wanted: number) => is((actual as number) >= wanted),
    toBeLessThan: (wanted: number) => is((actual as number) < wanted),
    toBeLessThanOrEqual: (wanted: number) => is((actual as number) <= wanted),
  };
}

function fits(text: string, wanted: Wanted, isPart: boolean): boolean {
  if (wanted instanceof RegExp) return wanted.test(text);
  // Element texts come with their white space already collapsed, so the wanted text is brought
  // into the same form.
  return isPart ? text.includes(collapsed(wanted)) : text === collapsed(wanted);
}

const compared = (actual: string, wanted: Wanted): Look => ({
  holds: wanted instanceof RegExp ? wanted.test(actual) : actual === wanted,
  actual,
});
const collapsed = (text: string) => text.replace(/\s+/g, " ").trim();
const inWords = (value: unknown) => (value instanceof RegExp ? String(value) : (JSON.stringify(value) ?? "undefined"));

/** The package that drives the browser is loaded when it is needed, so its classes are known by what they can do. */
const isElement = (value: unknown): value is Locator => hasMethod(value, "elementHandle") && hasMethod(value, "first");
const isPage = (value: unknown): value is Page => hasMethod(value, "bringToFront");
/**
 * `null` and `undefined` are ordinary targets, so they must give false here, not throw.
 */
const hasMethod = (value: unknown, name: string) =>
  typeof (value as Record<string, unknown> | null)?.[name] === "function";
