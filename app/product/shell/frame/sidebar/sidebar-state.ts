import { computed, type InjectionKey, inject, type Ref, readonly, ref, watch } from "vue";

/** The width of the collapsed strip, which layouts count on. */
export const COLLAPSED_WIDTH = 48;

export type SidebarState = {
  state: Readonly<Ref<"expanded" | "collapsed">>;
  /** Expanded on a wide screen. */
  open: Readonly<Ref<boolean>>;
  /** The screen is narrow: the sidebar is a sheet over the page. */
  isMobile: Readonly<Ref<boolean>>;
  /** The sheet is shown. */
  openMobile: Readonly<Ref<boolean>>;
  /** The expanded width in pixels. */
  sidebarWidth: Readonly<Ref<number>>;
  /** The person is dragging the sidebar's edge. */
  isResizing: Readonly<Ref<boolean>>;
  setOpen(value: boolean): void;
  setOpenMobile(value: boolean): void;
  toggleSidebar(): void;
  setSidebarWidth(px: number): void;
  persistSidebarWidth(): void;
  setIsResizing(value: boolean): void;
};

export type SidebarOptions = {
  open: Ref<boolean>;
  isMobile: Readonly<Ref<boolean>>;
  /** What is remembered of the width, as text; empty when nothing is. */
  storedWidth: Ref<string>;
  minWidth: number;
  maxWidth: number;
  defaultWidth: number;
};

/** How the sidebar stands, for its own pieces and for pages that leave it room. */
export const sidebarKey: InjectionKey<SidebarState> = Symbol("tarn.sidebar");

export function useSidebar(): SidebarState {
  const sidebar = inject(sidebarKey, null);
  if (!sidebar) throw new Error("No sidebar: useSidebar() must run inside a sidebar provider.");
  return sidebar;
}

export function createSidebarState({
  open,
  isMobile,
  storedWidth,
  minWidth,
  maxWidth,
  defaultWidth,
}: SidebarOptions): SidebarState {
  const openMobile = ref(false);
  const sidebarWidth = ref(0);
  const isResizing = ref(false);

  function setSidebarWidth(px: number): void {
    sidebarWidth.value = Math.min(maxWidth, Math.max(minWidth, Math.round(px)));
  }
  setSidebarWidth(defaultWidth);

  watch(
    storedWidth,
    (text) => {
      const px = Number(text);
      if (text.trim() !== "" && Number.isFinite(px)) setSidebarWidth(px);
    },
    { immediate: true },
  );
  watch(isMobile, (narrow) => {
    if (!narrow) openMobile.value = false;
  });

  return {
    state: computed(() => (open.value ? "expanded" : "collapsed")),
    open: readonly(open),
    isMobile,
    openMobile: readonly(openMobile),
    sidebarWidth: readonly(sidebarWidth),
    isResizing: readonly(isResizing),
    setOpen(value) {
      open.value = value;
    },
    setOpenMobile(value) {
      openMobile.value = value;
    },
    toggleSidebar() {
      if (isMobile.value) openMobile.value = !openMobile.value;
      else open.value = !open.value;
    },
    setSidebarWidth,
    persistSidebarWidth() {
      storedWidth.value = String(sidebarWidth.value);
    },
    setIsResizing(value) {
      isResizing.value = value;
    },
  };
}
