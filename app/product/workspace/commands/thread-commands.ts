/*
 * Turns what a thread's page lends into an ordered list of palette commands. The palette is given
 * a function and not a finished list, so each call reads the thread, its tools, the plan and the
 * link anew, and labels follow the state of that moment. Commands whose callback or value is
 * absent are left out. The commands for tools and for jumping come from helpers and are spliced in
 * at their place.
 */
import { PhCaretDown, PhCaretUp, PhChartBar } from "@phosphor-icons/vue";
import { copyText } from "#kit/copy-text.ts";
import type { PaletteCommand } from "../../shell/base/app-chrome.ts";
import { keyName } from "../../shell/base/key-names.ts";
import { usePalette } from "../../shell/base/shell-layout.ts";
import type { ThreadSummary } from "../../shell/base/thread-summary.ts";
import type { ThreadActions } from "../../undo/thread-actions.ts";
import { WORKSPACE_SURFACES, type WorkspaceSurface, workspaceTool } from "../tools.ts";

type ToolCommandsOptions = {
  openSurfaces: readonly WorkspaceSurface[];
  /**
   * A tool that is missing here is treated like one set to false and gets no command.
   */
  availableSurfaces: Partial<Record<WorkspaceSurface, boolean>>;
  openSurface: (tool: WorkspaceSurface) => void;
  showConversation: () => void;
  /** Opens the thread's app in the browser. */
  openApp?: (() => unknown) | null;
};

/** What the thread's page lends to the palette. Without a way to do it, a command is not offered. */
export type ThreadCommandsContext = {
  /**
   * Null when there is no thread to act on; then the list is empty, whatever else the context
   * holds.
   */
  thread: () => ThreadSummary | null;
  tools: () => ToolCommandsOptions;
  focusComposer: () => void;
  refreshAll: () => unknown;
  openStatistics?: (() => void) | undefined;
  actions: Pick<ThreadActions, "toggleStar" | "togglePin" | "archive" | "restore">;
  /** What can be done with the thread's pull requests. */
  delivery?: (() => PaletteCommand[]) | undefined;
  /**
   * Works in two steps: the outer function is called while the list is built, and the function it
   * gives is what the command runs. Null from the first step leaves "Show plan" out.
   */
  scrollToPlan?: (() => (() => void) | null) | undefined;
  /** Goes to the place before or behind the one in view. */
  jump?: ((step: 1 | -1) => void) | undefined;
  /**
   * Read while the list is built, so the copy command holds the link of that moment. Null leaves
   * the command out.
   */
  threadLink?: (() => string | null) | undefined;
};

/** The commands that open the thread's tools. */
export function workspaceToolCommands({
  openSurfaces,
  availableSurfaces,
  openSurface,
  showConversation,
}: ToolCommandsOptions): PaletteCommand[] {
  // Stands first and is offered whatever `availableSurfaces` says. The filter below skips the
  // conversation, which would otherwise appear a second time if it were marked available.
  const conversation: PaletteCommand = {
    id: "thread:workspace-conversation",
    label: "Show Conversation",
    description: "Close workspace panels and return to the conversation.",
    icon: workspaceTool("conversation").icon,
    keywords: "workspace tab pane chat close panels",
    run: showConversation,
  };
  const tools = WORKSPACE_SURFACES.filter((tool) => tool !== "conversation" && availableSurfaces[tool]);
  return [
    conversation,
    ...tools.map((tool): PaletteCommand => {
      const { label, icon, letter } = workspaceTool(tool);
      // Changes only the wording and the hint. Both cases run the same `openSurface`, which
      // therefore has to bring an open tool to the front as well as open a closed one.
      const isOpen = openSurfaces.includes(tool);
      return {
        id: `thread:workspace-${tool}`,
        label: isOpen ? `Focus ${label} tab` : `Open ${label} tab`,
        description: isOpen ? `Focus the existing ${label} pane.` : `Open ${label} in a workspace split.`,
        icon,
        keywords: `workspace tab pane split ${tool}`,
        hint: isOpen ? "Open" : undefined,
        shortcut: letter,
        run: () => openSurface(tool),
      };
    }),
  ];
}

/** Offers the commands of the thread on screen in the palette, for as long as the calling scope lives. */
export function registerThreadCommands(context: ThreadCommandsContext): void {
  // Passes a closure, since calling `threadCommands` here would freeze labels such as "Star
  // thread" at the state of registration.
  usePalette().registerCommands("thread", () => threadCommands(context));
}

export function threadCommands(context: ThreadCommandsContext): PaletteCommand[] {
  const thread = context.thread();
  if (!thread) return [];
  // Taken off their object and later called without it, so these must be functions that do not
  // depend on `this`.
  const { toggleStar, togglePin, archive, restore } = context.actions;
  const tools = context.tools();
  const scrollToPlan = context.scrollToPlan?.() ?? null;
  const link = context.threadLink?.() ?? null;
  // Only null means that the thread is active; any other value counts as archived.
  const isArchived = thread.archivedAt !== null;
  // A command that cannot be offered leaves null in its place. That keeps the order readable in
  // one literal, and the filter at the end takes the nulls out.
  const commands: (PaletteCommand | null)[] = [
    {
      id: "thread:focus-composer",
      label: "Focus prompt",
      description: "Jump to the composer and keep typing.",
      icon: "i-ph-pencil-simple-line",
      keywords: "prompt composer message ask type focus",
      shortcut: "c",
      run: context.focusComposer,
    },
    ...workspaceToolCommands(tools),
    tools.openApp
      ? {
          id: "thread:open-sandbox-tab",
          label: "Open app in browser tab",
          description: "Launch the sandbox preview in a separate browser tab.",
          icon: "i-ph-arrow-square-out",
          keywords: "sandbox preview url external browser",
          shortcut: "o",
          run: tools.openApp,
        }
      : null,
    ...(context.delivery?.() ?? []),
    context.openStatistics
      ? {
          id: "thread:workspace-stats",
          label: "Open statistics",
          description: "Tokens, cost and time for each prompt.",
          icon: PhChartBar,
          keywords: "workspace stats usage tokens cost spend context",
          run: context.openStatistics,
        }
      : null,
    scrollToPlan && {
      id: "thread:show-plan",
      label: "Show plan",
      description: "Jump to the current plan in the conversation.",
      icon: "i-ph-list-checks",
      keywords: "plan approve build checklist",
      shortcut: "v",
      run: scrollToPlan,
    },
    ...jumpCommands(context.jump),
    {
      id: "thread:refresh",
      label: "Refresh thread",
      description: "Reconcile messages, plans, and live run status.",
      icon: "i-ph-arrows-clockwise",
      keywords: "reload sync update reconnect",
      shortcut: "f",
      run: context.refreshAll,
    },
    {
      id: "thread:toggle-star",
      label: thread.isStarred ? "Unstar thread" : "Star thread",
      description: "Keep important work easy to find.",
      icon: thread.isStarred ? "i-ph-star-fill" : "i-ph-star",
      keywords: "favorite bookmark pin",
      shortcut: "s",
      // Hands over the summary that the label was made from, not a newer one.
      run: () => toggleStar(thread),
    },
    {
      id: "thread:toggle-pin",
      label: thread.isPinned ? "Unpin thread" : "Pin thread",
      description: "Keep this thread at the top of your board, outside the date filter.",
      icon: thread.isPinned ? "i-ph-push-pin-slash" : "i-ph-push-pin",
      keywords: "pin unpin board kanban column top",
      run: () => togglePin(thread),
    },
    link === null
      ? null
      : {
          id: "thread:copy-link",
          label: "Copy thread link",
          description: "Copy a direct link to this conversation.",
          icon: "i-ph-link",
          keywords: "share url clipboard",
          shortcut: "l",
          // Copies the string captured above and does not ask `threadLink` again, so the command
          // cannot meet a null when it runs.
          run: () => copyText(link, { success: "Thread link copied", failure: "Could not copy thread link" }),
        },
    {
      id: "thread:archive",
      label: isArchived ? "Restore thread" : "Archive thread",
      description: isArchived ? "Return this thread to active work." : "Move this thread out of active work.",
      icon: isArchived ? "i-ph-clock-counter-clockwise" : "i-ph-archive",
      keywords: isArchived ? "restore reopen unarchive" : "close remove hide",
      shortcut: "a",
      // Uses the same `isArchived` as the label and the icon, so an entry that reads "Restore
      // thread" does not archive, even if the thread has changed since the list was built.
      run: () => (isArchived ? restore(thread) : archive(thread)),
    },
  ];
  // The comparison with null also narrows the element type, which lets the result be returned
  // without a cast.
  return commands.filter((command) => command !== null);
}

/**
 * Offers both directions or neither, as one callback serves the two: -1 leads to an earlier place
 * and 1 to a later one.
 */
function jumpCommands(jump: ThreadCommandsContext["jump"]): PaletteCommand[] {
  if (!jump) return [];
  const keywords = "scroll jump navigate run prompt answer start end";
  return [
    {
      id: "thread:jump-back",
      label: "Go back in the thread",
      description: "Jump to the beginning, answer or end of a run before this place.",
      icon: PhCaretUp,
      keywords: `${keywords} previous`,
      hint: keyName("option", "↑"),
      run: () => jump(-1),
    },
    {
      id: "thread:jump-on",
      label: "Go on in the thread",
      description: "Jump to the beginning, answer or end of a run after this place.",
      icon: PhCaretDown,
      keywords: `${keywords} next`,
      hint: keyName("option", "↓"),
      run: () => jump(1),
    },
  ];
}
