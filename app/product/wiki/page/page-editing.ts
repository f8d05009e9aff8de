import { computed, onScopeDispose, type Ref, ref, shallowRef } from "vue";
import type { WikiRead, WikiSaveResult } from "#ipc/wiki.ts";
import { toast } from "#kit/toast.ts";
import { linesOf, mergeTexts } from "#lib/wiki/merge-texts.ts";
import { pathAfterMove } from "#lib/wiki/moves.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { base64Of } from "../../shell/base/base64.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { WikiHost } from "../../shell/services/wiki/wiki-host.ts";
import { pageTemplate } from "../page-templates.ts";
import { spaceKey, type WikiSpaces } from "../spaces/wiki-spaces.ts";
import { wikiDrafts } from "./drafts.ts";
import { wikiImageAddress } from "./wiki-images.ts";

export type PageConflict = Extract<WikiSaveResult, { status: "conflict" }> & {
  /** Where the page is by now, if somebody moved it. */
  movedTo?: string | null;
};

type PageEditingOptions = {
  host: WikiHost;
  spaces: WikiSpaces;
  scope: WikiScope;
  path: string;
  page: Readonly<Ref<WikiRead | null>>;
  /** The text in the editor now. */
  written(): string | undefined;
  /** Reads page and space again, and tells others of the change. */
  changed(): Promise<void>;
  /** Turns to the place to which the page was moved. */
  follow(path: string): void;
};

/** How often a save goes on by itself while others change the wiki. */
const TRIES = 5;

/** One page being edited: from which text and revision it began, and how it comes back into the wiki. */
export function usePageEditing({ host, spaces, scope, path, page, written, changed, follow }: PageEditingOptions) {
  const place = `${spaceKey(scope)}:${path}`;
  const isEditing = ref(false);
  const isSaving = ref(false);
  const isTouched = ref(false);
  /** Grows whenever the text is replaced, so that an editor is made for it. */
  const editorKey = ref(0);
  /** What the editor begins with. */
  const text = ref("");
  const conflict = shallowRef<PageConflict | null>(null);
  /** What the wiki had when the edit began, and at which revision. */
  let original = "";
  let baseRevision: string | null = null;
  /** New images by their sources; the page that was read does not know them. */
  const uploaded = new Map<string, string>();

  const head = () => spaces.states.get(spaceKey(scope))?.head ?? null;

  let writing = new AbortController();
  onScopeDispose(() => writing.abort());

  function open(markdown: string): void {
    writing.abort();
    writing = new AbortController();
    wikiDrafts.hold(place, writing.signal);
    text.value = markdown;
    editorKey.value++;
    conflict.value = null;
    isEditing.value = true;
  }

  function keep(markdown: string): void {
    if (isEditing.value) wikiDrafts.keep(place, { markdown, original, baseRevision });
  }

  function begin(): void {
    original = page.value?.markdown ?? "";
    baseRevision = page.value?.revision ?? head();
    isTouched.value = false;
    open(page.value ? original : pageTemplate("blank", path.split("/").at(-1)!));
  }

  /** Goes on with what the person wrote before the window was closed. */
  async function resume(): Promise<void> {
    if (!wikiDrafts.has(place) || !(await wikiDrafts.isFree(place)) || isEditing.value) return;
    const draft = wikiDrafts.read(place);
    if (!draft) return;
    if (draft.markdown === page.value?.markdown) return void wikiDrafts.forget(place);
    original = draft.original;
    baseRevision = draft.baseRevision;
    isTouched.value = true;
    open(draft.markdown);
  }

  function end(): void {
    writing.abort();
    wikiDrafts.forget(place);
    isEditing.value = false;
    isTouched.value = false;
    conflict.value = null;
  }

  const current = () => written() ?? text.value;
  const isDirty = () => isEditing.value && isTouched.value && (!page.value || current() !== original);

  async function cancel(): Promise<boolean> {
    const leaves =
      !isDirty() ||
      (await host.confirm({
        title: "Discard your changes?",
        text: "What you changed on this page is not saved.",
        confirm: "Discard changes",
        danger: true,
      }));
    if (leaves) end();
    return leaves;
  }

  /** Stores the text. What others changed elsewhere on the page meanwhile stays. */
  async function save(
    mine = current(),
    { base = baseRevision, isNew = !page.value }: { base?: string | null; isNew?: boolean } = {},
  ): Promise<void> {
    if (!isEditing.value || isSaving.value) return;
    isSaving.value = true;
    const seen = current();
    try {
      let [markdown, revision] = [mine, base];
      let operation: "create" | "update" = isNew ? "create" : "update";
      for (let tries = TRIES; ; tries--) {
        const reply = await host.save({ scope, path, markdown, baseRevision: revision, operation });
        if (reply.status === "saved") {
          await saved(seen, markdown, reply.revision);
          return;
        }
        const now = await withTheirs(reply);
        const theirs = now.currentMarkdown;
        const merged = theirs === null ? null : mergeTexts(linesOf(original), linesOf(mine), linesOf(theirs));
        const isNewStill = theirs === null && operation === "create";
        if (tries === 0 || (!isNewStill && (!merged || merged.clashes))) {
          conflict.value = now;
          return;
        }
        if (merged) operation = "update";
        markdown = merged?.text ?? markdown;
        revision = now.currentRevision;
      }
    } catch (error) {
      toast.error(failureMessage(error, "Could not save page"));
    } finally {
      isSaving.value = false;
    }
  }

  /** A conflict tells of the space. What became of the page has to be read. */
  async function withTheirs(reply: PageConflict): Promise<PageConflict> {
    const now = await host.read(scope, path);
    const [latest] = now ? [] : await host.history(scope, path);
    return Object.assign({}, reply, {
      currentMarkdown: now?.markdown ?? null,
      currentRevision: now?.revision ?? reply.currentRevision,
      movedTo: latest ? pathAfterMove(latest.message, path) : null,
    });
  }

  /** Brings the text into the page where that is now, and goes there. */
  async function saveAt(place: string): Promise<void> {
    if (isSaving.value) return;
    isSaving.value = true;
    try {
      const there = await host.read(scope, place);
      if (!there) {
        // It has moved on, or was archived.
        conflict.value = Object.assign({}, conflict.value, { movedTo: null });
        return;
      }
      const mine = current();
      const merged = mergeTexts(linesOf(original), linesOf(mine), linesOf(there.markdown));
      const markdown = merged?.text ?? mine;
      const request = { scope, path: place, markdown, baseRevision: there.revision, operation: "update" as const };
      const reply = await host.save(request);
      if (reply.status === "conflict") throw new Error("The wiki changed at this moment. Save once more.");
      end();
      await changed();
      toast.success("Page saved where it was moved");
      follow(place);
    } catch (error) {
      toast.error(failureMessage(error, "Could not save page"));
    } finally {
      isSaving.value = false;
    }
  }

  async function saved(seen: string, stored: string, revision: string): Promise<void> {
    conflict.value = null;
    const now = current();
    if (now === seen) end();
    else {
      // The person went on writing meanwhile. What others wrote is still to be brought together with that.
      original = seen;
      if (stored === seen) baseRevision = revision;
      keep(now);
    }
    await changed();
    toast.success("Page saved");
  }

  return {
    isEditing: computed(() => isEditing.value),
    isSaving: computed(() => isSaving.value),
    isTouched: computed(() => isTouched.value),
    editorKey,
    text,
    conflict,
    begin,
    resume,
    cancel,
    end,
    isDirty,
    save,

    touch(): void {
      isTouched.value = true;
    },
    keep,

    /** Mine wherever both changed the same, theirs everywhere else. */
    async keepMine(): Promise<void> {
      const { currentMarkdown: theirs, currentRevision, movedTo } = conflict.value!;
      if (movedTo) return saveAt(movedTo);
      const mine = current();
      const merged = theirs === null ? null : mergeTexts(linesOf(original), linesOf(mine), linesOf(theirs));
      await save(merged?.text ?? mine, { base: currentRevision, isNew: theirs === null });
    },

    /** Theirs becomes the page again, on top of mine, which the history keeps. */
    async takeTheirs(): Promise<void> {
      const { currentRevision, currentMarkdown } = conflict.value!;
      if (isSaving.value) return;
      if (!currentRevision || currentMarkdown === null) {
        if (await cancel()) await changed();
        return;
      }
      isSaving.value = true;
      try {
        const request = {
          scope,
          path,
          markdown: current(),
          baseRevision: currentRevision,
          operation: "update" as const,
        };
        const mine = await host.save(request);
        if (mine.status === "conflict") {
          conflict.value = await withTheirs(mine);
          return;
        }
        await host.restore({ scope, path, revision: currentRevision, baseRevision: mine.revision });
        end();
        await changed();
        toast.success("Their version is the page now. Yours is in the history.");
      } catch (error) {
        toast.error(failureMessage(error, "Could not save page"));
      } finally {
        isSaving.value = false;
      }
    },

    /** Stores an image, and gives the source by which the page shows it. */
    async uploadImage(file: File): Promise<string> {
      if (!isEditing.value) throw new Error("Open a wiki page before uploading an image.");
      const base64 = await base64Of(file);
      const base = baseRevision ?? head();
      if (!base) throw new Error("Save the page before you add an image.");
      // The base of the edit stays, so that saving notices what others did to this page.
      const image = { name: file.name, mimeType: file.type, base64 };
      const reply = await host.uploadAsset({ scope, baseRevision: base, ...image });
      const source = /!\[[^\]]*\]\(([^)\s]+)/.exec(reply.markdown)?.[1];
      if (!source) throw new Error("The image uploaded, but its wiki path was not returned.");
      uploaded.set(source, `data:${file.type};base64,${base64}`);
      toast.success("Image uploaded");
      return source;
    },

    imageAddress: (source: string): string =>
      uploaded.get(source) ?? wikiImageAddress(source, page.value?.assets ?? []),
  };
}
