import type { ElementContext, PageRect, PreviewElement } from "#shared/preview-element.ts";
import type { BackgroundFocus } from "./background-focus.ts";
import type { WindowLink } from "./window-link.ts";

/** What every part of the bridge is made with. */
export type Core = {
  link: WindowLink;
  focus: BackgroundFocus;
};

/** Lets the person point at elements, and marks them. */
export interface ElementPicker {
  readonly active: boolean;
  setActive(active: boolean): void;
  /** Whether the key meant something to the picker. */
  pressKey(key: string): boolean;
  /** Marks elements, or an area in page coordinates, in place of what was marked before. */
  showHighlights(elements: readonly Element[], region: PageRect | null): void;
  hideHighlight(): void;
  /** What a right-click asks the window's menu for; null where the click is the page's own. */
  inspectedAt(click: MouseEvent): { element: PreviewElement; x: number; y: number } | null;
}

/** Takes pictures of the page. */
export interface PagePictures {
  /** Base64, without the head of a data URL. */
  screenshot(options: { format: unknown; fullPage: boolean; agent: boolean }): Promise<string>;
  /** Lets the person drag out an area of what they see. */
  selectArea(signal: AbortSignal): Promise<PageRect>;
  screenshotOf(rect: PageRect, format: unknown): Promise<string>;
  /** Answers with a `tarn:frame-result`, or not at all while another frame is under way. */
  captureFrame(frameId: unknown): Promise<void>;
}

/** What can be read of the page, without its secrets. */
export interface PageReader {
  buildElementContext(element: Element): ElementContext;
  sanitizedCapturedUrl(url: string): string;
  sanitizedPageHtml(budget: number): string;
  /** The page's outline for an agent, or that of the part that the selector names. */
  agentAriaTree(budget: number, scope?: string): string;
  /** The components or source files that drew the page. */
  agentSourceHints(): string[];
}

/** Does in the page what an agent asks for. */
export interface AgentSteps {
  run(step: Readonly<Record<string, unknown>>, signal: AbortSignal): Promise<Record<string, unknown>>;
}
