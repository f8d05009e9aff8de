import type { PageRect, PreviewElement } from "#shared/preview-element.ts";
import { NOTHING_TOLD } from "./page-log.ts";

/** What the person pointed at last. */
export type PickedSelection = {
  element: PreviewElement;
  /** The first one among them, or what lies inside the area. */
  elements: readonly PreviewElement[];
  region: PageRect | null;
};

/** What an agent does in the page now, such as "clicks “Buy”", and how far it is. */
export type AgentStep = { text: string; place?: string };

export type ViewportPreset = "mobile-portrait" | "mobile-landscape" | "tablet-portrait" | "tablet-landscape" | "laptop";

/** What a tab of the preview knows of its page, before there is one. */
export const NOTHING_SHOWN = {
  envId: null as string | null,
  envBaseUrl: "",
  /** Of the page that is shown. */
  origin: "",
  allowedOrigins: [] as readonly string[],
  /** What the frame was told to load. */
  framePath: "/",
  /** Where the page says it is. */
  currentPath: "/",
  title: "",
  /** The addresses of the pages so far, and which of them is shown. */
  history: [] as readonly string[],
  historyIndex: 0,
  isOpen: false,
  /** Grows whenever the frame has to load anew. */
  generation: 0,
  loading: false,
  /** Null once the next page has said that it is there. Of a file that is downloaded instead, nobody ever hears. */
  awaitedSince: null as number | null,
  /** The script in the page can be asked. */
  bridgeReady: false,
  /** Counts the documents that were shown: what was known of the elements of one says nothing of the next. */
  documents: 0,
  /** What came last has no script of ours: it is a file, or the browser's own page for what it cannot reach. */
  isMute: false,
  ...NOTHING_TOLD,
  pickedSelection: null as PickedSelection | null,
  pickerActive: false,
  pickerSelectionCount: 0,
  pickerCancelledAt: null as number | null,
  pickerShortcutPresses: 0,
  contextMenu: null as { element: PreviewElement; x: number; y: number } | null,
  domMutationCount: 0,
  devtoolsTab: null as string | null,
  isRecording: false,
  recordingStartedAt: null as number | null,
  recordingTick: 0,
  /** A picture is being taken, before which nothing may lie over the page. */
  capturing: false,
  agentStep: null as AgentStep | null,
  /** The size that the page is shown in; null fills the pane. */
  viewport: null as ViewportPreset | null,
};
export type PreviewTabState = typeof NOTHING_SHOWN;
