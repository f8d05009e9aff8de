/*
 * Turns a comment's saved location into a highlight in the previewed page. Locating asks the
 * active tab, while opening first creates a tab at the saved address, waits until its bridge can
 * answer, and then locates there. Failures of both end in the shared status text instead of a
 * rejected promise. Because it injects what it needs, it has to be called during a component's
 * setup.
 */
import { until } from "@vueuse/core";
import { computed, inject, ref } from "vue";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { artifactOpenerKey } from "../../transcript/artifacts/artifact-opener.ts";
import type { ElementLocator } from "../../transcript/comments/element-locator.ts";
import { useThreadWorkspace } from "../keys.ts";
import type { PreviewTab } from "./host/preview-tab.ts";
import { windowPreviewsKey } from "./host/window-previews.ts";

const ARTIFACTS = "/workspace/";
const READY_MS = 12_000;
const LOCATE_MS = 8_000;

/** Leads from a comment to the element of the previewed page that it is about. */
export const useLocatedElement: ElementLocator = (location) => {
  const workspace = useThreadWorkspace();
  const preview = workspace && inject(windowPreviewsKey, null)?.of(workspace.threadId);
  const artifacts = inject(artifactOpenerKey, null);
  const status = ref("");
  const opening = ref(false);
  const showsCapture = ref(false);

  /** The page as it is reached now: where apps have plain ports, they get others whenever they start. */
  function addressNow({ origin, allowedOrigins }: PreviewTab["state"]): string {
    const saved = new URL(location().url, origin);
    if (allowedOrigins.includes(saved.origin)) return saved.href;
    // With the app now on port 4100 and port 3000 not allowed, a page saved as /cart?id=7 on port
    // 3000 becomes /cart?id=7 on port 4100.
    const { pathname, search, hash } = saved;
    return new URL(pathname + search + hash, origin).href;
  }

  async function locate(tab = preview?.active): Promise<void> {
    const { url, selector, text } = location();
    try {
      if (!tab || url.startsWith(ARTIFACTS)) throw new Error("There is no page of an app to look in.");
      // Stays inside the try, because an address that cannot be parsed throws.
      const here = { selector, text, url: addressNow(tab.state) };
      await tab.executeCommand("browser_comment_locate", here, LOCATE_MS);
      status.value = "Selected element highlighted in your current preview. Login and form state were not restored.";
    } catch {
      status.value =
        "This element is not available in your current session. Follow the saved steps or view the captured state; " +
        "the page may have changed.";
      showsCapture.value = true;
    }
  }

  async function openPage(): Promise<PreviewTab | undefined> {
    const { url, navigationRedacted } = location();
    if (navigationRedacted || /\[redacted\]|%5Bredacted%5D/i.test(url)) {
      throw new Error(
        "This address contains redacted credentials. Navigate using your own authorized session, then Locate in current tab.",
      );
    }
    if (url.startsWith(ARTIFACTS)) {
      if (!artifacts) throw new Error("Open this comment in its thread to view the artifact.");
      await artifacts.open(url.slice(ARTIFACTS.length));
      return undefined;
    }
    if (!preview?.isOpen) {
      throw new Error("Open this thread’s Preview first, then try again. Your own login will be used.");
    }
    // The new tab is selected at once, since no background is asked for.
    const tab = preview.createTab({ url: addressNow(preview.main.state) });
    if (!tab) throw new Error("The preview has too many pages open. Close one, then try again.");
    // On timeout this resolves to false instead of throwing. The tab stays open and selected, so
    // the person can sign in there and locate again.
    if (!(await until(() => tab.state.bridgeReady).toBe(true, { timeout: READY_MS }))) {
      throw new Error("Preview is not ready. Sign in or follow the saved steps, then use Locate in current tab.");
    }
    return tab;
  }

  return {
    status,
    opening,
    showsCapture,
    canLocate: computed(() => Boolean(preview?.isOpen && preview.active.state.bridgeReady) && !opening.value),
    // The wrapper drops arguments, so a click event cannot be taken for the tab.
    locate: () => locate(),
    async open(): Promise<void> {
      if (opening.value) return;
      opening.value = true;
      status.value = "";
      try {
        await locate(await openPage());
      } catch (error) {
        // Only failures of openPage arrive here, as locate catches its own.
        status.value = failureMessage(error, "Could not open the saved location.");
      } finally {
        opening.value = false;
      }
    },
  };
};
