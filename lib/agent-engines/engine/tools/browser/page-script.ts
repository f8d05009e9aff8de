/*
 * Runs a script in an empty browser page while its calls on `page` are carried out here, on the
 * real one. The prelude in that empty page turns a chain of calls into a list of steps; `tarnCall`
 * brings the list over, `follow` walks it against live objects, and `toResult` sends back plain
 * data, or a number for an object that must stay on this side. A chain begun with `expect` goes to
 * `expectation` instead, which reports the outcome through `onCheck`. The numbers hold for one run
 * only.
 */
import type { Browser, Page } from "playwright-core";
import { z } from "zod";
import { unlessAborted } from "#shared/waiting.ts";
import { expectationText, holdExpectation } from "./expectations.ts";

/** What scripts may use of a page and its parts. Nothing here reads or writes a file of this machine. */
const ALLOWED = new Set(
  [
    "locator getByRole getByText getByLabel getByPlaceholder getByTestId getByAltText getByTitle getByRef",
    "filter first last nth and or all count frameLocator contentFrame owner frames mainFrame frame name parentFrame page",
    "click dblclick fill press pressSequentially type check uncheck setChecked selectOption hover focus blur clear tap",
    "dragTo dragAndDrop scrollIntoViewIfNeeded dispatchEvent keyboard mouse down up move wheel insertText",
    "textContent innerText innerHTML inputValue getAttribute allTextContents allInnerTexts boundingBox ariaSnapshot",
    "isVisible isHidden isChecked isEnabled isDisabled isEditable isClosed evaluate evaluateAll title url content",
    "waitFor waitForSelector waitForTimeout waitForURL waitForLoadState waitForFunction waitForEvent waitForResponse",
    "waitForRequest goto reload goBack goForward setViewportSize viewportSize bringToFront close",
    "status statusText ok json text headers method postData accept dismiss message",
  ].flatMap((names) => names.split(" ")),
);

/**
 * Runs in an empty page: the script sees nothing of this machine. There `page` only notes what is called on it, and
 * sends that here once somebody awaits it.
 */
const PRELUDE = `
const NOTES = Symbol();
const note = (steps) => new Proxy(function () {}, {
  get(_, name) {
    if (name === NOTES) return steps;
    if (["then", "catch", "finally"].includes(name))
      return steps.length > 1 ? (...args) => send(steps)[name](...args) : undefined;
    return typeof name === "symbol" ? undefined : note([...steps, { get: name }]);
  },
  apply: (_, __, args) => note([...steps, { call: args.map(pack) }]),
});
const pack = (value) => {
  if (value?.[NOTES]) return { steps: value[NOTES] };
  if (typeof value === "function") return { script: String(value) };
  if (value instanceof RegExp) return { pattern: value.source, flags: value.flags };
  if (Array.isArray(value)) return { list: value.map(pack) };
  if (value && typeof value === "object")
    return { fields: Object.fromEntries(Object.entries(value).map(([name, field]) => [name, pack(field)])) };
  return { value };
};
const unpack = (result) => (result.object === undefined ? result.list ? result.list.map(unpack) : result.value : note([{ object: result.object }]));
const send = async (steps) => unpack(await tarnCall(steps));
const page = note([{ object: 0 }]);
const expect = (value) => note([{ expect: pack(value) }]);
const lines = [];
const write = (...values) => void lines.push(values.map((value) => (typeof value === "string" ? value : JSON.stringify(value))).join(" "));
const console = { log: write, info: write, warn: write, error: write, debug: write };
`;

/**
 * The key tells which form a value has. `unpack` takes what has none of the other keys as a plain
 * value, so a new form needs a key and a branch of its own.
 */
type Packed =
  | { steps: Step[] }
  | { script: string }
  | { pattern: string; flags: string }
  | { list: Packed[] }
  | { fields: Record<string, Packed> }
  | { value?: unknown };
/**
 * `page.locator("a").click()` comes as object 0, get `locator`, call with `a`, get `click`, call
 * with nothing.
 */
type Step = { object: number } | { expect: Packed } | { get: string } | { call: Packed[] };
type Result = { value: unknown } | { object: number } | { list: Result[] };

export type ScriptRun = {
  browser: Browser;
  page: Page;
  script: string;
  signal: AbortSignal;
  /** Hears of each expectation, and why it did not hold. */
  onCheck(detail: string, failure?: unknown): void;
};

/** Runs a script against a page, and gives what it returned and wrote. */
export async function runPageScript({ browser, page, script, signal, onCheck }: ScriptRun): Promise<string> {
  // A script names these by their index. The page must come first, as the prelude's `page` is
  // object 0.
  const objects: unknown[] = [page];
  // `newPage` on the browser makes a context of its own, so the script shares no cookies with the
  // page it drives.
  const driver = await browser.newPage();
  try {
    await driver.exposeFunction("tarnCall", async (steps: Step[]) => toResult(await follow(steps)));
    // The script sits in a function of its own, so it may `return` and may declare names that the
    // prelude uses. `console.log("a", { b: 1 }); return 2` gives the lines `a {"b":1}` and `2`.
    const body = `(async () => {${PRELUDE}
      const result = await (async () => {${script}
      })();
      return [...lines, ...(result === undefined ? [] : [JSON.stringify(result)])].join("\\n");
    })()`;
    return z.string().parse(await unlessAborted(driver.evaluate(body), signal, () => signal.throwIfAborted()));
  } finally {
    await driver.close();
  }

  async function follow(steps: Step[]): Promise<unknown> {
    const [first, ...rest] = steps;
    if (first && "expect" in first) return expectation(await unpack(first.expect), rest);
    let target: unknown = first && "object" in first ? objects[first.object] : undefined;
    let owner: unknown;
    let name = "";
    for (const step of rest) {
      if ("get" in step) {
        // Chains inside arguments are held to this list too, since `unpack` brings them back to
        // `follow`.
        if (!ALLOWED.has(step.get)) throw new Error(`Scripts cannot use ${step.get}.`);
        // Methods need their object as `this`: in `page.keyboard.press("Enter")` the owner is the
        // page first, then the keyboard.
        owner = target;
        name = step.get;
        target = (target as Record<string, unknown>)[step.get];
      } else if ("call" in step) {
        if (typeof target !== "function") throw new Error("This is no function.");
        const args = await Promise.all(step.call.map(unpack));
        if (name === "goto") checkAddress(args[0]);
        target = Reflect.apply(target, owner, args);
      }
    }
    // Handed to a list's `filter`, say, it would be called unchecked.
    if (typeof target === "function") throw new Error(`Scripts can only call ${name}.`);
    return target;
  }

  async function expectation(target: unknown, steps: Step[]): Promise<void> {
    // For `.not.toBe(1)` the names are `not` and `toBe`: the first can negate, the last is the
    // matcher.
    const names = steps.flatMap((step) => ("get" in step ? step.get : []));
    const call = steps.find((step) => "call" in step);
    const args = await Promise.all((call?.call ?? []).map(unpack));
    const expected = { target, matcher: names.at(-1) ?? "", args, isNot: names[0] === "not", signal };
    try {
      // An unknown matcher or an abort during the wait throws here too, and is reported as a
      // failure.
      await holdExpectation(expected);
    } catch (error) {
      onCheck(expectationText(expected), error);
      throw error;
    }
    onCheck(expectationText(expected));
  }

  async function unpack(packed: Packed): Promise<unknown> {
    if ("steps" in packed) return follow(packed.steps);
    if ("script" in packed) return pageFunction(packed.script);
    if ("pattern" in packed) return new RegExp(packed.pattern, packed.flags);
    if ("list" in packed) return Promise.all(packed.list.map(unpack));
    if (!("fields" in packed)) return packed.value;
    const fields = Object.entries(packed.fields).map(async ([name, field]) => [name, await unpack(field)] as const);
    return Object.fromEntries(await Promise.all(fields));
  }

  function toResult(value: unknown): Result {
    // With only the page known so far, `locator.all()` with two matches gives the list of objects
    // 1 and 2. An array of plain data crosses whole.
    if (Array.isArray(value) && value.some(isRemote)) return { list: value.map(toResult) };
    return isRemote(value) ? { object: objects.push(value) - 1 } : { value };
  }
}

/** The browser itself opens any file of this machine. Its pages can't: what they lead to needs no check. */
function checkAddress(address: unknown): void {
  // What does not parse has no protocol and is refused, such as `/a`; so is `localhost:3000`,
  // whose protocol reads as `localhost:`.
  if (/^(?:https?|about|data):$/.test(URL.parse(String(address))?.protocol ?? "")) return;
  throw new Error(
    `Scripts cannot go to ${address}, only to web addresses. To open a page from a file, serve its folder on a port.`,
  );
}

/**
 * Instances of classes, such as locators and responses, stay here and are named by number; plain
 * objects and arrays cross as data.
 */
const isRemote = (value: unknown) =>
  typeof value === "object" &&
  value !== null &&
  ![Object.prototype, Array.prototype, null].includes(Object.getPrototypeOf(value));

/** A function that only the page runs: here nothing but its text is looked at. */
function pageFunction(source: string): () => void {
  // Playwright takes a function's text by turning it into a string, so this `toString` hands it
  // the script's source.
  return Object.assign(() => {}, { toString: () => source });
}
