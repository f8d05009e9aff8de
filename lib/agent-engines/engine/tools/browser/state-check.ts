/*
 * Compares a page with a wished state again and again until the two agree, and can then require
 * that the agreement lasts. One comparison gives null or a sentence about the first difference it
 * meets. The waiting loop and the holding loop both rest on it, and that sentence ends up in the
 * error they throw. The wording of the wish itself is made from the check alone, without a look at
 * the page.
 */
import type { Page } from "playwright-core";
import type { BrowserStateCheck } from "#shared/browser-check.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import { locate, PATIENCE_MS } from "./locate.ts";

const SAMPLE_MS = 50;

/** Waits until the page is in the state, and sees that it stays there if asked. Throws how it differs. */
export async function holdState(check: BrowserStateCheck, page: Page, signal: AbortSignal): Promise<void> {
  const { ms = PATIENCE_MS, for_ms = 0 } = check;
  const late = timeLimit(ms);
  let difference = await differenceOf(check, page);
  // The first comparison comes before the limit is looked at, so a page that already fits passes
  // however small `ms` is.
  while (difference && !late.aborted) {
    await sleep(SAMPLE_MS, signal);
    signal.throwIfAborted();
    difference = await differenceOf(check, page);
  }
  if (difference) throw new Error(`${difference} after ${ms} ms`);
  // With the default of 0 the condition is false at once and nothing more is sampled. With 120,
  // samples follow after about 50, 100 and 150 ms. A change that comes and goes between two
  // samples is not noticed.
  for (const start = Date.now(); Date.now() - start < for_ms; ) {
    await sleep(SAMPLE_MS, signal);
    difference = await differenceOf(check, page);
    if (difference) throw new Error(`it held for ${Date.now() - start} ms only: ${difference}`);
  }
}

const STATES = ["checked", "enabled", "visible", "count", "value", "text"] as const;

export function describeState(check: BrowserStateCheck): string {
  // An expression outranks the selector and its states, here as in the comparison, so the words
  // fit what is tested.
  if (check.expression) return `${check.expression} is true`;
  const states = STATES.flatMap((state) =>
    check[state] === undefined ? [] : `${state} ${JSON.stringify(check[state])}`,
  );
  return `${check.selector}: ${states.join(", ")}`;
}

/** Null when the page is as expected. */
async function differenceOf(check: BrowserStateCheck, page: Page): Promise<string | null> {
  const { selector, expression } = check;
  if (expression) {
    const value = await page.evaluate(expression);
    // Only the boolean true passes: an expression that yields 1 is reported as "gives 1".
    return value === true ? null : `${expression} gives ${JSON.stringify(value)}`;
  }
  const expected = STATES.filter((state) => check[state] !== undefined);
  if (!selector || expected.length === 0)
    throw new Error("a state check needs a selector with a state, or an expression");
  const elements = locate(page, selector);
  const count = await elements.count();
  if (check.count !== undefined && count !== check.count) return `${selector} fits ${count} elements`;
  const element = elements.first();
  // Without an element there is only this to say, and no state of one.
  const visible = count > 0 && (await element.isVisible());
  if (check.visible !== undefined && visible !== check.visible) return `${selector} is ${visible ? "" : "not "}visible`;
  // No match can still be what was wished: a count of 0 and `visible: false` were both settled
  // above. A check that also asks for text or another state fails here, instead of waiting for an
  // element to read from.
  if (count === 0)
    return expected.every((state) => state === "count" || state === "visible") ? null : `${selector} fits nothing`;

  // These reads wait by themselves if the element vanishes meanwhile, so one comparison may
  // outlast the caller's `ms`, which is looked at only between comparisons.
  const options = { timeout: PATIENCE_MS };
  const found = {
    checked: check.checked === undefined ? undefined : await element.isChecked(options),
    enabled: check.enabled === undefined ? undefined : await element.isEnabled(options),
    value: check.value === undefined ? undefined : await element.inputValue(options),
    text: check.text === undefined ? undefined : collapsed(await element.innerText(options)),
  };
  // A state that was not asked for is undefined on both sides and so counts as equal.
  if (found.checked !== check.checked) return `${selector} is ${found.checked ? "" : "not "}checked`;
  if (found.enabled !== check.enabled) return `${selector} is ${found.enabled ? "enabled" : "disabled"}`;
  for (const state of ["value", "text"] as const) {
    // Text is collapsed on both sides, so line breaks and indentation do not matter, while a value
    // is compared character by character.
    const wanted = check[state] && (state === "text" ? collapsed(check[state]) : check[state]);
    const actual = found[state];
    if (wanted === undefined || actual === undefined) continue;
    const fits = check.match === "contains" ? actual.includes(wanted) : actual === wanted;
    if (!fits) return `the ${state} of ${selector} is ${JSON.stringify(actual.slice(0, 500))}`;
  }
  return null;
}

const collapsed = (text: string) => text.replace(/\s+/g, " ").trim();
