/*
 * Polls the page until it matches what an assert_state step expects, either a single expression or
 * the elements of a selector. Each round takes a fresh sample, and the loop in checkState decides
 * what it means: go on, succeed, or throw with what was seen. Between rounds only the time of the
 * first match is kept. Unlike under waitFor, an error thrown while sampling ends the check at
 * once.
 */
import { runInPage } from "../core/run-in-page.ts";
import { agentFindElement } from "../page/find-element.ts";
import { agentTidy } from "../page/nodes.ts";
import { isSensitiveField, REDACTED } from "../page/redaction.ts";
import type { Step, StepResult } from "./step.ts";
import { shownText } from "./text-check.ts";
import { sleep, within } from "./wait-for.ts";

const SAMPLE_MS = 50;
const ELEMENTS_TOLD = 5;
const OBSERVATION_MAX = 4_000;
const STATE_FIELDS = ["checked", "enabled", "visible", "count", "value", "text"] as const;

type StateCheck = Step<"assert_state">;
type ElementState = {
  checked: boolean | null;
  enabled: boolean;
  visible: boolean;
  value: string | null;
  text: string;
};
type Sample = { matches: boolean; observed: unknown };

/** Waits until elements, or the page, are in a state, and if asked to that they stay in it. */
export async function checkState(step: StateCheck, signal: AbortSignal): Promise<StepResult> {
  const hasStates = STATE_FIELDS.some((field) => step[field] !== undefined);
  // An expression tolerates no selector or state field beside it. Without one, a selector and at
  // least one state field are both required.
  if (step.expression ? hasStates || step.selector : !hasStates || !step.selector) {
    throw new Error("assert_state needs expression alone, or selector with expected state fields");
  }
  const time = within(step.ms, { otherwise: 9_000, min: 1, max: 20_000 });
  const hold = within(step.for_ms, { otherwise: 0, min: 0, max: 20_000 });
  const expected = JSON.stringify(step);
  const start = Date.now();
  // With for_ms 300, a first match at 1000 ms succeeds at the first sample from 1300 ms on, while
  // a mismatch at 1150 ms throws "reversed after 150ms". The time limit is looked at only on a
  // mismatch, so a hold may outlast it.
  for (let matchedAt: number | null = null; ; await sleep(SAMPLE_MS)) {
    signal.throwIfAborted();
    const { matches, observed } = step.expression ? sampleExpression(step.expression) : sampleElements(step);
    const now = Date.now();
    if (matches) {
      matchedAt ??= now;
      if (now - matchedAt >= hold) return { detail: `Verified ${expected}` };
      continue;
    }
    const seen = JSON.stringify(observed).slice(0, OBSERVATION_MAX);
    if (matchedAt !== null)
      throw new Error(`State reversed after ${now - matchedAt}ms: expected ${expected}; observed ${seen}`);
    if (now - start >= time) throw new Error(`Expected ${expected}; observed ${seen}`);
  }
}

function sampleExpression(expression: string): Sample {
  // It may end with a comment.
  const value = runInPage(`(${expression}\n)`);
  // A promise is never equal to true, so without this the check would just run out of time.
  if (typeof (value as PromiseLike<unknown> | null | undefined)?.then === "function") {
    throw new Error("assert_state expression must be synchronous");
  }
  return { matches: value === true, observed: value === true };
}

function sampleElements(step: StateCheck): Sample {
  const elements = agentFindElement(step.selector!, true, true);
  // Finding nothing satisfies count 0 or visible false, but no longer once checked, enabled, value
  // or text is expected too.
  const isAbsenceMeant =
    (step.count === 0 || step.visible === false) &&
    step.visible !== true &&
    [step.checked, step.enabled, step.value, step.text].every((state) => state === undefined);
  // The count covers whatever the selector finds, yet one element in the whole state is enough:
  // count 3 with checked true matches three elements of which one is checked.
  const matches =
    (step.count === undefined || step.count === elements.length) &&
    (elements.length === 0 ? isAbsenceMeant : elements.some((element) => isInState(stateOf(element), step)));
  // Only the report is masked, after matching on the real values. A null or empty value stays as
  // it is, which still shows that the field is empty.
  const told = elements.slice(0, ELEMENTS_TOLD).map((element) => {
    const state = stateOf(element);
    return isSensitiveField(element)
      ? { ...state, value: state.value && REDACTED, text: state.text && REDACTED }
      : state;
  });
  return { matches, observed: { count: elements.length, elements: told } };
}

function stateOf(element: Element): ElementState {
  const { checked, value } = element as Partial<HTMLInputElement>;
  const ariaChecked = element.getAttribute("aria-checked");
  return {
    checked: typeof checked === "boolean" ? checked : ariaChecked === null ? null : ariaChecked === "true",
    enabled: !element.matches(":disabled") && !element.closest('[aria-disabled="true"]'),
    visible: element.getClientRects().length > 0 && getComputedStyle(element).visibility !== "hidden",
    value: typeof value === "string" ? value : element.getAttribute("aria-valuenow"),
    /** Takes a layout, so it is read only where somebody asks for it. */
    get text() {
      return shownText(element);
    },
  };
}

/**
 * States left out count as met. The wanted text is tidied as shownText tidies the page's, but
 * value is compared as given, and a null value meets no wanted one.
 */
function isInState(state: ElementState, { checked, enabled, visible, value, text, match }: StateCheck): boolean {
  const isMet = (actual: string | null, wanted: string | undefined) =>
    wanted === undefined || (match === "contains" ? !!actual?.includes(wanted) : actual === wanted);
  return (
    (checked === undefined || state.checked === checked) &&
    (enabled === undefined || state.enabled === enabled) &&
    (visible === undefined || state.visible === visible) &&
    isMet(state.value, value) &&
    isMet(state.text, text === undefined ? text : agentTidy(text))
  );
}
