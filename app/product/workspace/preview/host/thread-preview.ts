import { computed, shallowReactive, shallowRef } from "vue";
import { toast } from "#kit/toast.ts";
import type { PreviewTabInfo } from "#shared/preview-browser.ts";
import { ChangeQueue } from "../change-requests/change-queue.ts";
import type { CaptureFrame } from "./page-picture.ts";
import { PreviewTab, type PreviewTarget } from "./preview-tab.ts";
import { readStoredPage, writeStoredPage } from "./stored-page.ts";

/** The person's own tab, which cannot be closed. */
export const MAIN_TAB = "main";
const TABS_MAX = 8;

type NewTab = {
  /** Where it begins; the app's first page when absent. */
  url?: string | undefined;
  owner?: "user" | "agent";
  /** Leaves the selected tab selected. */
  background?: boolean;
};

/** The tabs of one thread's live preview. They are kept for as long as the window lives. */
export class ThreadPreview {
  readonly tabs: PreviewTab[] = shallowReactive([]);
  readonly main: PreviewTab;
  /** What the person wants changed, until it is sent. */
  readonly queue: ChangeQueue;
  /** Recordings that ended by themselves, until somebody takes them. */
  readonly films = shallowRef<readonly File[]>([]);
  /** Agents work in the thread, or are about to. */
  readonly hasAgents = shallowRef(false);
  /** The person asked an agent to open it. */
  readonly isPromised = shallowRef(false);
  readonly #activeId = shallowRef(MAIN_TAB);
  readonly #captureFrame: CaptureFrame | undefined;
  readonly #active = computed(() => this.getTab(this.#activeId.value) ?? this.main);

  constructor(threadId: string, captureFrame?: CaptureFrame) {
    this.#captureFrame = captureFrame;
    this.queue = new ChangeQueue(threadId);
    this.main = new PreviewTab({
      id: MAIN_TAB,
      owner: "user",
      captureFrame,
      onOpenTab: (url, background) => this.#openForPage(url, background),
      onCut: this.#keepFilm,
      onMoved: (page) => writeStoredPage(threadId, page),
    });
    this.tabs.push(this.main);
    const stored = readStoredPage(threadId);
    if (stored) {
      this.main.open({ ...stored, path: stored.currentPath });
      this.main.state.isOpen = false;
    }
  }

  /** The tab that the person looks at. */
  get active(): PreviewTab {
    return this.#active.value;
  }

  /** The person has the preview open. */
  get isOpen(): boolean {
    return this.main.state.isOpen;
  }

  /** An agent may look at it at any time, whatever the person looks at. */
  get isNeeded(): boolean {
    return this.hasAgents.value && (this.isOpen || this.isPromised.value);
  }

  getTab(id: string): PreviewTab | undefined {
    return this.tabs.find((tab) => tab.id === id);
  }

  selectTab(id: string): void {
    this.#activeId.value = id;
  }

  /** Opens another page of the app that the main tab shows. Null when there are too many already. */
  createTab({ url, owner = "user", background = false }: NewTab = {}): PreviewTab | null {
    const { envId, envBaseUrl, allowedOrigins } = this.main.state;
    if (envId === null || this.tabs.length >= TABS_MAX) return null;
    const tab = new PreviewTab({
      id: crypto.randomUUID(),
      owner,
      captureFrame: this.#captureFrame,
      onOpenTab: (address, inBackground) => this.#openForPage(address, inBackground),
      onCut: this.#keepFilm,
    });
    tab.open({ envId, envBaseUrl, allowedOrigins, path: url });
    this.tabs.push(tab);
    if (!background) this.selectTab(tab.id);
    return tab;
  }

  closeTab(id: string): void {
    const at = this.tabs.findIndex((tab) => tab.id === id);
    if (at < 1) return;
    const [closed] = this.tabs.splice(at, 1);
    closed!.close();
    if (this.#activeId.value === id) this.selectTab(this.tabs[at - 1]!.id);
  }

  /** Shows an app in the main tab. The others go on, and may lead wherever it may. */
  open(target: PreviewTarget): void {
    this.main.open(target);
    for (const tab of this.tabs) tab.allow(this.main.state.allowedOrigins);
  }

  /** Ends every page. */
  close(): void {
    for (const tab of this.tabs.splice(1)) tab.close();
    this.selectTab(MAIN_TAB);
    this.main.close();
  }

  readonly #keepFilm = (film: File | null, description: string): void => {
    if (!film) return void toast.error("Nothing was recorded", { description });
    this.films.value = [...this.films.value, film];
    toast.info("The recording ended early", { description });
  };

  #openForPage(url: string, background: boolean): void {
    if (this.createTab({ url, background })) return;
    toast.info(`The preview has ${TABS_MAX} pages open. Close one to open another.`, { id: "preview-tabs" });
  }

  /** The tabs as agents are told of them. */
  describeTabs(): PreviewTabInfo[] {
    return this.tabs.map((tab) => ({
      id: tab.id,
      label: (tab.state.title || tab.state.currentPath).slice(0, 100),
      owner: tab.owner,
      agentAccess: true,
      active: tab === this.active,
      url: tab.url.slice(0, 4_000),
    }));
  }
}
