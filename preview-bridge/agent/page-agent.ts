/*
 * Carries out one step at a time inside the page and answers with an optional value and detail, or
 * throws an error that says why it could not. run wraps each step so that questions of the page
 * don't hold it up, and #do picks the method by kind. Steps that use the mouse share one path:
 * find the element, refuse it if it can't be used, bring the pointer there, press, and then cause
 * the effect itself. The signal is looked at again after each approach and press, so a cancelled
 * step stops before its next act.
 */
import type { PreviewBrowserStep } from "#shared/preview-browser.ts";
import { serializeArg } from "../capture/serialized-value.ts";
import type { AgentSteps, Core } from "../core/parts.ts";
import { runInPage } from "../core/run-in-page.ts";
import { agentFindElement } from "../page/find-element.ts";
import { agentNoMatchHints } from "../page/lookup-hints.ts";
import { drawnParentOf } from "../page/nodes.ts";
import { agentScrollPort, agentScrollportFor } from "../page/scrollports.ts";
import { truncateContext } from "../page/truncate-context.ts";
import { AgentPointer, hitTarget, mouseEvent } from "./agent-pointer.ts";
import { replaceText, setNativeValue, tellOfChange } from "./change-field.ts";
import type { Point } from "./drawn-pointer.ts";
import { PageDialogs } from "./page-dialogs.ts";
import { pressKeys } from "./press-keys.ts";
import { waitForQuiet } from "./quiet-page.ts";
import { checkState } from "./state-check.ts";
import type { Step, StepResult } from "./step.ts";
import { checkText } from "./text-check.ts";
import { sleep, waitFor, within } from "./wait-for.ts";

const VALUE_MAX = 4_000;
/**
 * Keeps the error short for a select with very many options.
 */
const OPTIONS_TOLD = 20;
/** How long a page may take to undo a check that it does not want. */
const CHECK_SETTLE_MS = 80;

/** Does in the page what an agent asks for, as the person would do it and before their eyes. */
export class PageAgent implements AgentSteps {
  readonly #core: Core;
  readonly #pointer = new AgentPointer();

  readonly #dialogs: PageDialogs;

  constructor(core: Core) {
    this.#core = core;
    this.#dialogs = new PageDialogs(core.link);
  }

  /**
   * A signal that is already aborted stops the step before it touches the page. The detail of the
   * step comes first and then the words about dismissed questions, joined by spaces. With neither,
   * the result has no detail at all.
   */
  async run(given: Readonly<Record<string, unknown>>, signal: AbortSignal): Promise<StepResult> {
    signal.throwIfAborted();
    return this.#dialogs.dismissDuring(async (words) => {
      const { detail, ...result } = await this.#do(given as PreviewBrowserStep, signal);
      const details = [...(detail === undefined ? [] : [detail]), ...words];
      return { ...result, ...(details.length > 0 && { detail: details.join(" ") }) };
    });
  }

  async #do(step: PreviewBrowserStep, signal: AbortSignal): Promise<StepResult> {
    switch (step.kind) {
      case "click":
        return this.#click(step, signal);
      case "type":
        return this.#type(step, signal);
      case "selectOption":
        return this.#selectOption(step, signal);
      case "hover":
        return this.#hover(step, signal);
      case "check":
        return this.#check(step, signal);
      case "focus":
        return this.#focus(step, signal);
      case "press":
        return pressKeys(step.keys, this.#core.focus.focused) ? {} : { detail: ONLY_EVENTS };
      case "wait":
        return this.#wait(step, signal);
      case "scroll":
        return scroll(step);
      case "evaluate":
        return evaluate(step);
      case "assert":
        return checkText(step, signal);
      case "assert_state":
        return checkState(step, signal);
      default:
        throw new Error(`unsupported preview step: ${step.kind}`);
    }
  }

  /**
   * The target is taken before the press, while the inside of the element is still what the
   * pointer met. For a button with a b in its middle, the b gets the click and the button hears it
   * as it bubbles.
   */
  async #click({ selector }: Step<"click">, signal: AbortSignal): Promise<StepResult> {
    const element = agentFindElement(selector);
    refuseDisabled(element);
    const point = await this.#approach(element, signal);
    const target = hitTarget(element, point);
    await this.#press(element, point, signal);
    // The page may draw a button's inside anew when it is pressed.
    activate(target.isConnected ? target : element, point);
    return {};
  }

  async #type({ selector, value }: Step<"type">, signal: AbortSignal): Promise<StepResult> {
    const element = agentFindElement(selector);
    refuseDisabled(element);
    if ((element as Partial<HTMLInputElement>).readOnly) throw new Error("This field is read-only.");
    await this.#press(element, await this.#approach(element, signal), signal);
    // The press may have left the focus elsewhere, for instance where the page prevents the
    // default of mousedown.
    (element as HTMLElement).focus();
    replaceText(element, value);
    return {};
  }

  async #selectOption(step: Step<"selectOption">, signal: AbortSignal): Promise<StepResult> {
    const element = agentFindElement(step.selector);
    refuseDisabled(element);
    const { value, label, index } = step;
    const options = Array.from((element as Partial<HTMLSelectElement>).options ?? []);
    // The first of value, label and index that is given decides, and the others are not looked at.
    // An empty value counts as given, so it can choose an option whose value is empty.
    const chosen = options.findIndex((option, at) => {
      if (value !== undefined) return option.value === value;
      return label !== undefined ? option.textContent.trim() === label : at === index;
    });
    // Thrown before the pointer moves. For the options Small and Large the message ends in: It
    // has: "Small", "Large". An element without options gives "none".
    if (chosen === -1) {
      const names = options.slice(0, OPTIONS_TOLD).map((option) => `"${option.textContent.trim()}"`);
      throw new Error(`select option not found. It has: ${names.join(", ") || "none"}`);
    }
    await this.#press(element, await this.#approach(element, signal), signal);
    // By index and not by value, since two options may have the same value.
    setNativeValue(element, "selectedIndex", chosen);
    tellOfChange(element);
    return {};
  }

  async #hover({ selector }: Step<"hover">, signal: AbortSignal): Promise<StepResult> {
    const element = agentFindElement(selector);
    const point = await this.#approach(element, signal);
    // Something inside or above it may have taken the pointer's own events.
    element.dispatchEvent(mouseEvent("mouseover", point));
    element.dispatchEvent(mouseEvent("mouseenter", point, { bubbles: false }));
    return {};
  }

  async #check({ selector, checked = true }: Step<"check">, signal: AbortSignal): Promise<StepResult> {
    const element = agentFindElement(selector);
    const isControl = "checked" in element || element.hasAttribute("aria-checked");
    // For the words inside a label this is the field that belongs to the label. The state is read
    // from that control, while the press and the click go to the element that was asked for, and
    // the label passes the click on.
    const control = (!isControl && element.closest("label")?.control) || element;
    refuseDisabled(control);
    // A click would turn a box that is already right into the wrong state.
    if (isChecked(control) === checked) return {};
    if (!checked && control.matches("input[type=radio i]")) {
      throw new Error("A radio cannot be unchecked; select another option in its group.");
    }
    const point = await this.#approach(element, signal);
    await this.#press(element, point, signal);
    activate(element, point);
    await sleep(CHECK_SETTLE_MS);
    if (isChecked(control) !== checked) throw new Error("The page ignored or reverted the requested checkbox state.");
    return {};
  }

  async #focus({ selector }: Step<"focus">, signal: AbortSignal): Promise<StepResult> {
    const element = agentFindElement(selector);
    await this.#approach(element, signal);
    (element as HTMLElement).focus();
    return {};
  }

  async #wait(step: Step<"wait">, signal: AbortSignal): Promise<StepResult> {
    const { selector } = step;
    // Without a selector there is nothing to look for, so the step waits for a quiet page,
    // whatever for says.
    if (!selector || step.for === "quiet") return waitForQuiet(step, this.#core.link.quiet, signal);
    const ceiling = within(step.ms, { otherwise: 9_000, min: 1, max: 20_000 });
    if (await waitFor(() => agentFindElement(selector, true)[0], ceiling, signal)) return {};
    const hints = agentNoMatchHints(selector).map((hint) => `\n  - ${hint}`);
    throw new Error(`waited ${ceiling}ms and no visible element matched: ${selector}${hints.join("")}`);
  }

  async #approach(element: Element, signal: AbortSignal): Promise<Point | null> {
    // The way there takes time, and the step may have been cancelled meanwhile.
    const point = await this.#pointer.approach(element);
    signal.throwIfAborted();
    return point;
  }

  async #press(element: Element, point: Point | null, signal: AbortSignal): Promise<void> {
    // Moving the focus is handed over as a callback, because it belongs in the middle of the press
    // and not after it.
    await this.#pointer.press(element, point, (pressed) => this.#moveFocus(pressed));
    signal.throwIfAborted();
  }

  /** To what was pressed, or to the nearest element around it that takes the focus. */
  #moveFocus(pressed: Element): void {
    for (let at: Element | null = pressed; at; at = drawnParentOf(at)) {
      // Without preventScroll the page could move away under the point that is being pressed.
      if (takesFocus(at as HTMLElement)) return (at as HTMLElement).focus({ preventScroll: true });
    }
    // Nothing around it takes the focus, so what had it loses it, as with a click on plain text.
    this.#core.focus.drop();
  }
}

const ONLY_EVENTS =
  "The page got the events of the key, and nothing else was done. To write use type, to move the focus use focus.";

/**
 * The attribute is asked for as well, because an element with tabindex -1 is out of the Tab order
 * but still takes the focus from a click.
 */
const takesFocus = (element: HTMLElement): boolean =>
  (element.tabIndex >= 0 || element.hasAttribute("tabindex") || element.contentEditable === "true") &&
  !element.matches(":disabled");

function refuseDisabled(element: Element): void {
  if (element.matches(":disabled")) throw new Error("This is disabled: a person could not use it now.");
}

/** With all that the browser does for a click, as for a label or a button of a form. Drawings know none of that. */
function activate(element: Element, point: Point | null): void {
  if ("click" in element) (element as HTMLElement).click();
  else element.dispatchEvent(mouseEvent("click", point, { composed: true, detail: 1 }));
}

function isChecked(control: Element): boolean {
  const { checked } = control as Partial<HTMLInputElement>;
  // Elements without a checked property go by aria-checked, where "mixed" counts as not checked.
  return checked ?? control.getAttribute("aria-checked") === "true";
}

function scroll(step: Step<"scroll">): StepResult {
  const element = step.selector ? agentFindElement(step.selector) : null;
  if (element && step.to === undefined && step.by === undefined && step.by_x === undefined) {
    // "instant" overrules a smooth scrolling set in the page's styles, so the element is in place
    // when the step answers.
    element.scrollIntoView({ behavior: "instant", block: "center", inline: "center" });
    return { detail: "scrolled into view" };
  }
  return { detail: agentScrollPort(element && agentScrollportFor(element), step) };
}

async function evaluate({ expression, result_limit }: Step<"evaluate">): Promise<StepResult> {
  const value = await runInPage(expression);
  const limit = within(result_limit, { otherwise: VALUE_MAX, min: 1, max: 64_000 });
  // With a limit the value is written as JSON and then cut: ["long"] with a limit of 3 keeps ["l
  // before the mark. JSON.stringify gives undefined for undefined or a function, hence the "{}".
  return { value: truncateContext(result_limit ? (JSON.stringify(value) ?? "{}") : textOf(value), limit) };
}

function textOf(value: unknown): string {
  const serialized = serializeArg(value);
  return "value" in serialized ? serialized.value : JSON.stringify(serialized);
}
