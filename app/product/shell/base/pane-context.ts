import { type InjectionKey, inject, type Ref } from "vue";

/** What a thread page knows of the pane that it stands in. */
export type ThreadPaneContext = {
  /** It has the focus of the window: keys and window events are for this page. */
  active: Readonly<Ref<boolean>>;
  visible: Readonly<Ref<boolean>>;
  /** It fills the content area; beside another pane it has no part in the window's own chrome. */
  shellChrome: Readonly<Ref<boolean>>;
  root: Readonly<Ref<HTMLElement | null>>;
  scroller: Readonly<Ref<HTMLElement | null>>;
  /** The element into which the page places its header. */
  headerId: string;
  workspaceId: string;
  /** The pixels to lay out for: the window's, or beside another pane its own. */
  width: Readonly<Ref<number>>;
  /** Keeps the page, however long it is out of sight, while the calling component holds what would be lost with it. */
  keepWhile(holds: () => boolean): void;
};

export const threadPaneContextKey: InjectionKey<ThreadPaneContext> = Symbol("tarn.thread-pane");

/** The pane around the calling component, or null outside of one. */
export const useThreadPane = (): ThreadPaneContext | null => inject(threadPaneContextKey, null);

/** How a page names the window. */
export type PageHead = {
  title(getter: () => string): void;
  favicon(getter: () => string | null): void;
};

export const pageHeadKey: InjectionKey<PageHead> = Symbol("tarn.page-head");
