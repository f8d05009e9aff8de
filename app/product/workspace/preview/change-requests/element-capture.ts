/*
 * Watches what is picked in a preview tab and gathers its contexts, the page's issues and a
 * screenshot for the card. Each pick starts a run in `begin`, and `capture` holds the latest one;
 * results of an older run are dropped when they arrive. Contexts and picture are fetched side by
 * side, and the card opens once the contexts are there and the picture is done or has had its head
 * start. When the card closes, the outline in the page goes too, but not before the picture is
 * taken.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";
import { toast } from "#kit/toast.ts";
import type { CommentLocation } from "#shared/comment-location.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { PreviewTab } from "../host/preview-tab.ts";
import type { PickedSelection } from "../host/tab-state.ts";
import { elementLabel } from "./element-label.ts";
import { pageIssues } from "./page-issues.ts";
import { pictureDataUrl } from "./picture-data-url.ts";
import { type CapturedSelection, type PageIssues, readElementContext } from "./selection.ts";

const COMMAND_MS = 8_000;
/** A picture of the window can only be taken before something lies over the page. */
const PICTURE_FIRST_MS = 200;

type Capture = {
  capturedAt: number;
  picked: PickedSelection;
  issues: PageIssues;
  screenshot: Promise<File | null>;
};

/** Gathers what an agent needs to know of what the person points at in the page, and opens its card. */
export function useElementCapture(tab: PreviewTab) {
  const open = ref(false);
  const capture = shallowRef<Capture | null>(null);
  const selection = shallowRef<CapturedSelection | null>(null);
  /** Null while it is being taken. */
  const picture = shallowRef<{ dataUrl: string | null } | null>(null);

  // Compares objects, not contents, so picking the same element twice still makes two separate
  // runs.
  const isLatest = (run: Capture) => capture.value === run;
  const ask = (command: string, args: Record<string, unknown>) => tab.executeCommand(command, args, COMMAND_MS);
  const contextOf = async (uid: string) => readElementContext(await ask("browser_dom_context", { uid }));

  async function outline({ element, elements, region }: PickedSelection): Promise<void> {
    // The picked element comes first and is taken out of the rest, the same order in which `begin`
    // asks for the contexts.
    const uids = [element, ...elements.filter(({ uid }) => uid !== element.uid)].map(({ uid }) => uid);
    try {
      await ask("browser_dom_highlight", region ? { uid: element.uid, region } : { uids, reveal: true });
    } catch {
      // The outline only helps to see what is meant.
    }
  }

  async function takePicture(picked: PickedSelection): Promise<File | null> {
    // The outline has to be there before the picture is taken. If drawing it fails, `outline`
    // swallows the error and the picture is taken without it.
    await outline(picked);
    try {
      return await tab.takeScreenshot({ format: "jpg" });
    } catch {
      return null; // The card says that there is none.
    }
  }

  async function begin(picked: PickedSelection): Promise<void> {
    const capturedAt = Date.now();
    // The issues are read at once, so they fit `capturedAt`, and taking the picture starts here
    // without holding up the contexts.
    const run = { capturedAt, picked, issues: pageIssues(tab.state, capturedAt), screenshot: takePicture(picked) };
    // These resets happen with no await in between, so the new run is not shown together with the
    // selection or picture of the last one.
    open.value = false;
    capture.value = run;
    selection.value = null;
    picture.value = null;
    void run.screenshot.then(async (file) => {
      // A failed screenshot arrives as null and still sets `picture`, to an object with a null
      // `dataUrl`. That tells "there is none" from "not yet".
      const dataUrl = file && (await pictureDataUrl(file));
      if (isLatest(run)) picture.value = { dataUrl };
    });
    const { element, elements, region } = picked;
    // For an area the elements are listed through `region`, so their contexts are not asked for.
    const others = region ? [] : elements.filter(({ uid }) => uid !== element.uid);
    // The clock starts before the contexts are asked for. If they take 50 ms, the card waits at
    // most about 150 more; if they take 300, it does not wait again.
    const shown = Promise.race([run.screenshot, new Promise((resolve) => setTimeout(resolve, PICTURE_FIRST_MS))]);
    try {
      const [primary, ...rest] = await Promise.all([
        contextOf(element.uid),
        ...others.map(({ uid }) => contextOf(uid)),
      ]);
      await shown;
      // Another pick may have begun during the awaits, and then its own run fills the card.
      if (!isLatest(run)) return;
      selection.value = {
        primary,
        others: rest.filter((context) => context !== undefined),
        region: region && { rect: region, elements },
      };
      // Not before: what the person writes in would be drawn anew, and lose the focus.
      open.value = true;
    } catch (error) {
      // An outdated run fails silently, as its card is no longer wanted.
      if (isLatest(run)) toast.error(failureMessage(error, "Could not capture element context"));
    }
  }

  watch(
    () => tab.state.pickedSelection,
    (picked) => {
      if (picked) void begin(picked);
      else open.value = false;
    },
  );
  watch(open, async (isOpen) => {
    // Remembered before the await, because `capture` may hold another run afterwards.
    const run = capture.value;
    if (isOpen || !run) return;
    // The outline belongs into the picture.
    await run.screenshot;
    // Checked again after the wait: with a newer run or an open card, the outline in the page is
    // still needed.
    if (isLatest(run) && !open.value && tab.state.bridgeReady) void ask("browser_dom_unhighlight", {}).catch(() => {});
  });
  onScopeDispose(() => {
    // No run is the latest after this, so those still under way neither open the card nor show an
    // error.
    capture.value = null;
  });

  return {
    open,
    capture,
    selection,
    picture,
    label: computed(() => {
      const { picked } = capture.value ?? {};
      if (!picked) return "";
      // Checked before the count, since an area can hold several elements as well.
      if (picked.region) return "Selected area";
      if (picked.elements.length > 1) return `${picked.elements.length} elements`;
      return elementLabel(picked.element, selection.value?.primary.sourceStack);
    }),
    /** Where the card opens. */
    at: {
      getBoundingClientRect(): DOMRect {
        // Worked out on each call. The area comes first, then the place given in the context, then
        // the one from the pick; with none of them it is an empty box at 0, 0.
        const { picked } = capture.value ?? {};
        const { element } = selection.value?.primary ?? picked ?? {};
        return tab.placeOf(picked?.region ?? element?.rect ?? { x: 0, y: 0, w: 0, h: 0 });
      },
    },
    commentLocation: computed((): Extract<CommentLocation, { kind: "preview" }> | undefined => {
      // Undefined until the contexts are in. The picture may come later, and the value is then
      // worked out anew with `screenshot` added; without a picture that key is absent.
      if (!selection.value || !capture.value) return undefined;
      const { page, element } = selection.value.primary;
      const screenshot = picture.value?.dataUrl;
      return {
        kind: "preview",
        capturedAt: new Date(capture.value.capturedAt).toISOString(),
        url: page.url,
        navigationRedacted: page.navigationRedacted,
        selector: element.selector,
        text: element.readableText,
        ...(screenshot && { screenshot }),
      };
    }),
  };
}
