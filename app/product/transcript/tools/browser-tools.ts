/*
 * Puts the browser work of an agent into words for the transcript. Live preview tools get a single
 * line, a step in a browser gets a short detail by its kind, and a preview request gets a headline
 * with details below. Arguments are untyped, so values are read through the text helpers or
 * checked before use. Null means that there is nothing to say or that the tool is not one of
 * these.
 */
import { counted } from "../../shell/base/figure-texts.ts";
import { humanize, oneLine, pickText, type ToolArguments, textArgument, wordOf } from "./tool-arguments.ts";

/** The tools that act in the thread's live preview, as `browser_click`. */
export const isLivePreviewTool = (rawName: string): boolean => /^browser_[a-z_]+$/.test(rawName);

/**
 * Null leaves a foreign tool to the caller. The tense follows `running` only when no argument
 * names a target.
 */
export function browserToolLine(rawName: string, args: ToolArguments, running: boolean): string | null {
  if (!isLivePreviewTool(rawName)) return null;
  const on = pickText(args, "url", "selector", "text", "ref");
  if (on) return `${humanize(rawName.replace("browser_", ""))} ${oneLine(on)}`;
  return running ? "Using the live preview" : "Used the live preview";
}

/** What a step in a browser does, in one line. */
export function browserStepDetail(step: ToolArguments): string | null {
  const selector = textArgument(step, "selector") ?? null;
  // Without a selector there is nothing to point at, so the whole detail is dropped.
  const onSelector = (what: string) => (selector === null ? null : `${selector} → ${what}`);
  switch (step["kind"]) {
    case "goto":
      return textArgument(step, "url") ?? null;
    case "type":
      // Quoted as JSON, so that an empty value stays visible and a line break does not split the
      // line.
      return selector === null ? null : `${selector} = ${JSON.stringify(step["value"] ?? "")}`;
    case "press":
      return textArgument(step, "keys") ?? null;
    case "selectOption": {
      const index = step["index"] === undefined ? undefined : `#${wordOf(step["index"])}`;
      // The value wins over the label, and the label over the index: with only index 2, the choice
      // reads `#2`.
      const choice = step["value"] ?? step["label"] ?? index ?? "?";
      return onSelector((Array.isArray(choice) ? choice : [choice]).map(wordOf).join(", "));
    }
    case "check":
      // Only an explicit false unchecks; a missing flag means checked.
      return onSelector(step["checked"] === false ? "unchecked" : "checked");
    case "reload":
    case "goBack":
      return textArgument(step, "wait_for") ?? null;
    case "wait":
      return waitDetail(step, selector);
    case "evaluate":
      return textArgument(step, "expression") ?? null;
    case "scroll": {
      const { to, by, by_x } = step;
      // Both directions may appear together: 300 and 40 give "300px down, 40px across". A distance
      // of 0 is kept, as the test is for a number.
      const parts = [
        to === undefined ? "" : wordOf(to),
        typeof by === "number" ? `${by}px down` : "",
        typeof by_x === "number" ? `${by_x}px across` : "",
      ].filter(Boolean);
      if (selector === null) return parts.join(", ") || null;
      // A selector without any distance or target means scrolling until that element shows.
      return parts.length > 0 ? onSelector(parts.join(", ")) : `${selector} into view`;
    }
    default:
      return selector;
  }
}

/**
 * What is waited for comes first, then the selector, then bare time. With a selector the time is
 * an upper bound, as in `#save (≤500ms)`; alone it is the length of the pause.
 */
function waitDetail(step: ToolArguments, selector: string | null): string {
  const { for: what } = step;
  const ms = step["ms"] === undefined ? undefined : wordOf(step["ms"]);
  if (what === "url") {
    const url = textArgument(step, "url");
    return url === undefined ? "url" : `url → ${url}`;
  }
  if (what) return wordOf(what);
  if (selector !== null) return ms === undefined ? selector : `${selector} (≤${ms}ms)`;
  return ms === undefined ? "pause" : `pause ${ms}ms`;
}

const TAB_ACTIONS: Record<string, string> = {
  list: "List tabs",
  create: "Create agent tab",
  select: "Select tab",
  close: "Close tab",
};

/** What an agent asks of the live preview. */
export function browserPreviewRequest(
  rawName: string,
  args: ToolArguments,
): { headline: string; details: string } | null {
  // Matched exactly and in lower case, so the name must already have that form.
  if (rawName !== "browserpreview") return null;
  const tabAction = textArgument(args, "tabAction") ?? "";
  // `hasOwn` keeps an inherited name such as `constructor` from passing as an action.
  const tabLabel = Object.hasOwn(TAB_ACTIONS, tabAction) ? TAB_ACTIONS[tabAction] : undefined;
  const url = textArgument(args, "url");
  // Listing or closing tabs looks at no page, so steps, outline and screenshot go unmentioned even
  // if the arguments hold them.
  const readsMetadata = args["metadataOnly"] === true || tabAction === "list" || tabAction === "close";
  const isFullPage = args["full_page"] === true;
  // Asking for the full page implies a picture, even without the `screenshot` flag.
  const wantsPicture = args["screenshot"] === true || isFullPage;
  const steps = Array.isArray(args["steps"]) ? args["steps"].length : 0;

  const requested = [tabLabel, url && `Open ${url}`];
  // A tab label already says what is done; the general words stand in only when there is none.
  if (readsMetadata) requested.push(tabLabel ? undefined : "Read tab URLs and access");
  else {
    requested.push(
      steps > 0 ? counted(steps, "browser action") : undefined,
      "Inspect page outline",
      wantsPicture ? "Screenshot requested" : undefined,
    );
  }
  const headline = requested.filter(Boolean).join(" · ");
  const viewport = textArgument(args, "viewport");
  const scope = textArgument(args, "aria_scope");
  // Entries whose condition fails become false or undefined and are filtered out before joining,
  // so no blank lines remain.
  const details = [
    `Requested: ${headline}`,
    `Target: ${textArgument(args, "tabId") || "active tab"}`,
    ...(readsMetadata
      ? []
      : [
          viewport !== undefined && `Viewport: ${viewport}`,
          scope !== undefined && `Outline scope: ${scope}`,
          args["include_html"] === true && "Include page HTML",
          args["include_network"] === true && "Include network log",
          wantsPicture && `Screenshot: ${isFullPage ? "full page" : "viewport"} (may be skipped on first inspection)`,
          steps > 0 && "Step results arrive when the command finishes.",
        ]),
  ];
  return { headline, details: details.filter(Boolean).join("\n") };
}
