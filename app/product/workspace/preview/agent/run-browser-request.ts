import { cutText } from "#shared/cut-text.ts";
import {
  PREVIEW_RESULT_LIMITS,
  type PreviewBrowserClientResult,
  type PreviewBrowserRequest,
  type PreviewBrowserStep,
  type PreviewBrowserStepResult,
} from "#shared/preview-browser.ts";

type PageStep = Exclude<PreviewBrowserStep, { kind: "goto" | "reload" | "goBack" }>;
/** What a step has to say about itself, and what a script gave. */
export type StepAnswer = { detail?: string | undefined; value?: string | undefined };
export type PageOutline = Pick<
  PreviewBrowserClientResult,
  "url" | "title" | "aria" | "components" | "html" | "viewport"
>;

/** The page that an agent's request is about. */
export interface PreviewClient {
  /** Tells the person what comes next. */
  announce(step: PreviewBrowserStep, place: string): void;
  openPreview(): Promise<void>;
  setViewport(viewport: NonNullable<PreviewBrowserRequest["viewport"]>): void;
  /** Waits until the page has finished with what it was made to do. */
  settle(): Promise<void>;
  navigate(url: string): Promise<void>;
  reload(): Promise<void>;
  goBack(): Promise<void>;
  runStep(step: PageStep): Promise<StepAnswer>;
  snapshot(includeHtml: boolean, ariaScope: string | undefined): Promise<PageOutline>;
  /** A JPEG picture in base64. */
  screenshot(fullPage: boolean): Promise<string>;
  /** The name of the size that the page is shown in, if it has one. */
  readonly preset: string | null;
  /** The oldest first, like the others. */
  consoleLogs(): string[];
  failedRequests(): string[];
  networkRequests(): string[];
}

export type BrowserAnswer = { result: PreviewBrowserClientResult; screenshotBase64?: string | undefined };

/** After these the page may need a moment before it shows what came of them. */
const SETTLING: readonly PreviewBrowserStep["kind"][] = [
  "goto",
  "reload",
  "goBack",
  "click",
  "type",
  "press",
  "selectOption",
  "check",
  "evaluate",
];

const NOTHING_READ: PageOutline = { url: "", title: "", aria: "", components: [], html: "" };

/** Does what the agent asks for, and tells what came of it. Only a page that cannot be opened at all is an error. */
export async function runPreviewBrowserRequest(
  request: PreviewBrowserRequest,
  client: PreviewClient,
): Promise<BrowserAnswer> {
  await client.openPreview();
  if (request.viewport) {
    client.setViewport(request.viewport);
    await client.settle();
  }
  if (request.url) {
    await client.navigate(request.url);
    await client.settle();
  }
  const { steps, evaluateResults } = await runSteps(request, client);

  let outline = NOTHING_READ;
  let screenshotBase64: string | undefined;
  let note: string | undefined;
  try {
    if (request.capture_outline !== false) {
      outline = await client.snapshot(request.include_html === true, request.aria_scope);
    }
    if (request.screenshot || request.full_page) screenshotBase64 = await client.screenshot(request.full_page === true);
  } catch (error) {
    note = messageOf(error);
  }
  const result = withinLimits({
    ...outline,
    ok: note === undefined && steps.every(({ ok }) => ok),
    ...(outline.viewport && { viewport: { ...outline.viewport, ...(client.preset && { preset: client.preset }) } }),
    steps,
    evaluateResults,
    consoleLogs: client.consoleLogs(),
    failedRequests: client.failedRequests(),
    networkRequests: request.include_network ? client.networkRequests() : [],
    note,
  });
  return { result, screenshotBase64 };
}

/** Up to the first step that fails. */
async function runSteps(request: PreviewBrowserRequest, client: PreviewClient) {
  const steps: PreviewBrowserStepResult[] = [];
  const evaluateResults: PreviewBrowserClientResult["evaluateResults"] = [];
  for (const [index, step] of request.steps.entries()) {
    const { kind } = step;
    client.announce(step, `step ${index + 1} of ${request.steps.length}`);
    try {
      const { detail, value } = await runStep(step, client);
      if (value !== undefined) {
        const limit = step.kind === "evaluate" ? step.result_limit : undefined;
        evaluateResults.push({ index, value, ...(limit !== undefined && { limit }) });
      }
      if (SETTLING.includes(kind) && (kind !== "evaluate" || request.capture_outline !== false)) await client.settle();
      steps.push({ index, kind, ok: true, ...(detail && { detail }) });
    } catch (error) {
      steps.push({ index, kind, ok: false, error: messageOf(error) });
      break;
    }
  }
  return { steps, evaluateResults };
}

async function runStep(step: PreviewBrowserStep, client: PreviewClient): Promise<StepAnswer> {
  if (step.kind === "goto") await client.navigate(step.url);
  else if (step.kind === "reload") await client.reload();
  else if (step.kind === "goBack") await client.goBack();
  else return client.runStep(step);
  return {};
}

function withinLimits(result: PreviewBrowserClientResult): PreviewBrowserClientResult {
  const limits = PREVIEW_RESULT_LIMITS;
  const line = (text: string) => cutText(text, limits.line);
  const aria = cutText(result.aria, limits.aria);
  return {
    ...result,
    url: cutText(result.url, limits.url),
    title: cutText(result.title, limits.title),
    aria,
    html: cutText(result.html, Math.min(limits.html, limits.totalText - aria.length)),
    components: result.components.slice(0, limits.components).map((hint) => cutText(hint, 300)),
    steps: result.steps.map(({ error, detail, ...step }) => ({
      ...step,
      ...(error !== undefined && { error: line(error) }),
      ...(detail !== undefined && { detail: line(detail) }),
    })),
    evaluateResults: result.evaluateResults.map((given) => ({
      ...given,
      value: cutText(given.value, given.limit ?? limits.line),
    })),
    consoleLogs: result.consoleLogs.slice(-limits.logs).map(line),
    failedRequests: result.failedRequests.slice(-limits.logs).map(line),
    networkRequests: result.networkRequests.slice(-limits.network).map(line),
    ...(result.note !== undefined && { note: line(result.note) }),
  };
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
