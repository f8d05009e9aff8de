import { until, useElementSize, useLocalStorage } from "@vueuse/core";
import { computed, onScopeDispose, type Ref, ref, shallowReactive, shallowRef, watch } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { useThreadPane } from "../shell/base/pane-context.ts";
import { useShellLayout } from "../shell/base/shell-layout.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";
import { openAppInBrowser } from "./environment/open-app.ts";
import type { FileBrowserCommands } from "./files/file-browser-commands.ts";
import { useConversationHidden } from "./grid/conversation-hidden.ts";
import { type FittedPane, fittedPanes } from "./grid/fitted-panes.ts";
import { useWorkspaceGrid } from "./grid/grid-store.ts";
import { SASH_PX, useWorkspaceLayoutMetrics } from "./grid/layout-metrics.ts";
import { openTools, type WorkspacePane, type WorkspaceRow } from "./grid/workspace-grid.ts";
import type { LogRequest } from "./logs/log-request.ts";
import type { ToolState } from "./tabs/tool-item.ts";
import { TOOL_VIEWS } from "./tool-views.ts";
import { WORKSPACE_SURFACES, type WorkspaceSurface, workspaceTool } from "./tools.ts";
import { followActivity } from "./workspace-activity.ts";

const LARGE_SCREEN = 1_024;
const DEFAULT_WIDTH = 448;
const RAIL_WIDTH = 44;
/** With the names of the tools beside their icons. */
const WIDE_RAIL_WIDTH = 168;
const VIEW_TIMEOUT = 10_000;

/** A row of the tools as it is drawn. */
export type FittedRow = Omit<WorkspaceRow, "panes"> & { readonly panes: readonly FittedPane[] };

export type ThreadWorkspace = ReturnType<typeof createThreadWorkspace>;

type ThreadWorkspaceOptions = {
  threadId: string;
  /** The runs at work, sub-agents among them. */
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  stateFor: (runId: string) => TranscriptState | undefined;
  minimapShown?: Readonly<Ref<boolean>>;
};

/**
 * The tools of a thread beside its talk. The thread's page makes and provides them, draws `thread-workspace.vue` as the
 * first thing in its template, and keeps `layout.transcriptRightPaddingPx` free at its right.
 */
export function createThreadWorkspace({
  threadId,
  streamingRunIds,
  stateFor,
  minimapShown = ref(false),
}: ThreadWorkspaceOptions) {
  const pane = useThreadPane()!;
  const gridApi = useWorkspaceGrid({ threadId, anchored: false });
  const { conversationHidden, showConversation, toggleConversation } = useConversationHidden(threadId);

  const { width: pageWidth } = useElementSize(pane.root);
  const large = computed(() => pane.width.value >= LARGE_SCREEN);
  const availableSurfaces = WORKSPACE_SURFACES.filter((tool) => TOOL_VIEWS[tool]);
  const isAvailable = (tool: WorkspaceSurface) => availableSurfaces.includes(tool);
  const openSurfaces = computed(() => openTools(gridApi.grid.value).filter(isAvailable));
  /** A stored grid may name tools that are not there now. */
  const hiddenSurfaces = computed(() => openTools(gridApi.grid.value).filter((tool) => !isAvailable(tool)));
  const gridActive = computed(() => large.value && openSurfaces.value.length > 0);

  const holders = shallowReactive(new Map<WorkspaceSurface, () => boolean>());
  const mountedSurfaces = computed(() =>
    availableSurfaces.filter((tool) => openSurfaces.value.includes(tool) || holders.get(tool)?.()),
  );
  function keepWhile(tool: WorkspaceSurface, holds: () => boolean): void {
    holders.set(tool, holds);
    onScopeDispose(() => holders.delete(tool));
    pane.keepWhile(holds);
  }

  const leastWidth = (tools: readonly WorkspaceSurface[]) =>
    Math.max(0, ...tools.filter(isAvailable).map((tool) => workspaceTool(tool).minWidth));
  const isShown = ({ tabs }: WorkspacePane) => tabs.some(isAvailable);
  /** With the line at the left of each pane. */
  const widthOf = (panes: readonly WorkspacePane[]) =>
    panes.filter(isShown).reduce((sum, { tabs }) => sum + SASH_PX + leastWidth(tabs), 0);
  const railExpanded = useLocalStorage("tarn-local:tool-rail-expanded", false);
  const railWidth = computed(() => (railExpanded.value ? WIDE_RAIL_WIDTH : RAIL_WIDTH));
  const wantedWidth = useLocalStorage("tarn-local:workspace-width", DEFAULT_WIDTH);
  /** The width that the tools can have beside the conversation, or in its place. */
  const mostWidth = computed(() => {
    const least = conversationHidden.value ? 0 : workspaceTool("conversation").minWidth;
    return pageWidth.value - railWidth.value - least;
  });
  const latestPanes = shallowRef<readonly string[]>([]);
  watch(
    gridApi.mainPaneId,
    (id) => {
      if (id !== null) latestPanes.value = [id, ...latestPanes.value.filter((other) => other !== id)];
    },
    { immediate: true, flush: "sync" },
  );
  const fittedRows = computed(() =>
    gridApi.grid.value.rows.map((row): FittedRow => {
      const fits = (panes: readonly WorkspacePane[]) => pageWidth.value === 0 || widthOf(panes) <= mostWidth.value;
      return { ...row, panes: fittedPanes(row.panes, { fits, isShown, latest: latestPanes.value }) };
    }),
  );
  const gridWidth = computed(() => {
    if (conversationHidden.value) return mostWidth.value;
    const least = Math.max(0, ...fittedRows.value.map(({ panes }) => widthOf(panes)));
    return Math.min(mostWidth.value, Math.max(least, wantedWidth.value));
  });
  /** Makes the tools wider, as far as the conversation keeps its least width, and answers by how much. */
  function widen(px: number): number {
    const before = gridWidth.value;
    wantedWidth.value = Math.min(mostWidth.value, before + px);
    return gridWidth.value - before;
  }
  /** Whether a tool can have a pane of its own in the row of this one. */
  function fitsBeside(tool: WorkspaceSurface, paneId: string | null): boolean {
    const panes = gridApi.paneById(paneId ?? "")?.row.panes ?? [];
    const others = panes.map((pane) => ({ ...pane, tabs: pane.tabs.filter((other) => other !== tool) }));
    return widthOf(others) + SASH_PX + leastWidth([tool]) <= mostWidth.value;
  }

  const layout = useWorkspaceLayoutMetrics({
    large,
    pageWidth,
    railWidth,
    gridWidth,
    gridActive,
    conversationHidden: computed(() => conversationHidden.value && gridActive.value),
    minimapShown,
    chrome: useShellLayout(),
  });

  /** The tool that lies over the page where it is narrow. */
  const sheet = shallowRef<WorkspaceSurface | null>(null);

  /** Opens a tool where the person sees it: beside the others if there is room, else among them. */
  function openSurface(tool: WorkspaceSurface): void {
    if (!large.value) sheet.value = tool;
    if (gridApi.isOpen(tool) || gridApi.mainPaneId.value === null) return gridApi.open(tool);
    if (fitsBeside(tool, gridApi.mainPaneId.value)) gridApi.split(tool);
    else gridApi.open(tool);
  }
  function showOnlyConversation(): void {
    sheet.value = null;
    gridApi.reset();
    showConversation();
  }
  function close(tool: WorkspaceSurface): void {
    gridApi.close(tool);
    if (openSurfaces.value.length === 0) showConversation();
  }

  /** The thread works in the person's own folder: its files are only read here. */
  const readsOnly = ref(false);
  const { capabilities } = useProductServices();
  const files = capabilities.use("workspace.files", { kind: "thread", threadId });
  if (files.supported) {
    files.service.readsOnly(threadId).then(
      (answer) => (readsOnly.value = answer),
      () => {}, // A change that can't be made is refused when it is tried.
    );
  }

  const ownFolder = ref<string | null>(null);
  watch(readsOnly, async () => {
    // Without it only the files that are named by their full path can't be opened.
    if (files.supported) ownFolder.value = await files.service.projectFolder(threadId).catch(() => null);
  });

  const fileBrowser = shallowRef<FileBrowserCommands | null>(null);
  /** Opens the files view and gives its commands; null when it does not come up. */
  async function openFiles(): Promise<FileBrowserCommands | null> {
    openSurface("files");
    return until(fileBrowser).not.toBeNull({ timeout: VIEW_TIMEOUT });
  }
  const wantedLog = shallowRef<LogRequest | null>(null);
  const wantedDatabase = shallowRef<{ readonly name: string } | null>(null);
  /** What a tool shows of itself where it is only named. */
  const toolStates = shallowReactive(new Map<WorkspaceSurface, ToolState>());

  const preview = capabilities.use("workspace.preview", { kind: "thread", threadId });
  /** How to look at the thread's app; null while none is up. */
  function appOpener(): (() => Promise<void>) | null {
    const isUp = toolStates.get("environment")?.dots?.some(({ tone }) => tone === "success");
    return isUp && preview.supported ? () => openAppInBrowser(preview.service, threadId) : null;
  }

  return {
    threadId,
    pane,
    large,
    layout,
    railExpanded,
    activity: followActivity(streamingRunIds, stateFor),
    gridApi,
    gridWidth,
    fittedRows,
    widen,
    fitsBeside,
    /** The panes are shown. */
    active: gridActive,
    availableSurfaces,
    openSurfaces,
    /** The open tools, and closed ones that go on out of sight. */
    mountedSurfaces,
    /** Keeps a tool that was closed, and its page, while the calling view holds what would be lost with it. */
    keepWhile,
    hiddenSurfaces,
    toolStates,
    conversationHidden,
    toggleConversation,
    /** Closes the tools. */
    showConversation: showOnlyConversation,
    sheet,
    openSurface,
    close,
    closePane: (tools: readonly WorkspaceSurface[]): void => tools.forEach(close),
    addToPane: (tool: WorkspaceSurface, paneId: string): void => gridApi.move(tool, paneId, "center"),
    splitToPane: (tool: WorkspaceSurface, paneId: string): void => gridApi.move(tool, paneId, "bottom"),
    resizeBoundary(px: number): void {
      wantedWidth.value = Math.min(mostWidth.value, Math.max(leastWidth(openSurfaces.value), gridWidth.value - px));
    },
    /** The files view once it is there. */
    fileBrowser,
    openFiles,
    /** The log that was asked for last. */
    wantedLog,
    /** Shows the log of an app, a service or a setup. */
    openLog(key: string): void {
      wantedLog.value = { key };
      openSurface("logs");
    },
    /** The database service that was asked for last. */
    wantedDatabase,
    /** Shows the database of a service. */
    openDatabase(name: string): void {
      wantedDatabase.value = { name };
      openSurface("database");
    },
    readsOnly,
    /** For the files that messages name. */
    fileContext: {
      enabled: computed(() => isAvailable("files")),
      folder: ownFolder,
      openFile: async (text: string) => (await openFiles())?.openFileReference(text),
    },
    /** What the palette offers of the tools. */
    forCommands: () => ({
      openSurfaces: openSurfaces.value,
      availableSurfaces: Object.fromEntries(availableSurfaces.map((tool) => [tool, true])),
      openSurface,
      showConversation: showOnlyConversation,
      openApp: appOpener(),
    }),
  };
}
