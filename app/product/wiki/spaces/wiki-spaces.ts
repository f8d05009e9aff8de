import { type InjectionKey, inject, reactive, shallowReactive, shallowRef } from "vue";
import type { LocationQuery } from "vue-router";
import type { WikiPageSummary } from "#ipc/wiki.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import type { WikiHost } from "../../shell/services/wiki/wiki-host.ts";

export type WikiSpaceRef = { key: string; scope: WikiScope; label: string };

export type WikiSpaceState = {
  pages: readonly WikiPageSummary[];
  head: string | null;
  loading: boolean;
  error: boolean;
};

export type PageTemplateKind = "blank" | "runbook" | "bug" | "faq";

/** What becomes of a page that is begun in the middle of another's text. */
export type PageBegunInText = {
  created(page: { title: string; path: string }): void;
  cancelled(): void;
};

/** A change of the wiki that the person has begun, in the sidebar or on a page. */
export type WikiTask =
  | {
      kind: "create";
      scope: WikiScope;
      parentPath: string | null;
      title?: string;
      template?: PageTemplateKind;
      inText?: PageBegunInText;
    }
  | { kind: "move" | "archive"; scope: WikiScope; path: string };

export type WikiSpaces = ReturnType<typeof createWikiSpaces>;
export const wikiSpacesKey: InjectionKey<WikiSpaces> = Symbol("tarn.wiki-spaces");
export const useWikiSpaces = (): WikiSpaces => inject(wikiSpacesKey)!;

export const spaceKey = (scope: WikiScope): string => (scope.kind === "org" ? "org" : `project:${scope.projectId}`);

/** A space in the address of a page. */
export const scopeQuery = (scope: WikiScope): { project: string } | { scope: "org" } =>
  scope.kind === "org" ? { scope: "org" } : { project: scope.projectId };

export function scopeOf({ project }: LocationQuery): WikiScope {
  return typeof project === "string" && project ? { kind: "project", projectId: project } : { kind: "org" };
}

/** The pages of every space, which the sidebar and the page on screen share: with thousands they are read once. */
export function createWikiSpaces({ open, activeSpace }: Pick<WikiHost, "open" | "activeSpace">) {
  const states = shallowReactive(new Map<string, WikiSpaceState>());
  const expanded = reactive<Record<string, boolean>>({});
  const toggled = new Set<string>();
  let pass = 0;

  async function fill({ key, scope }: Pick<WikiSpaceRef, "key" | "scope">, isLatest: () => boolean): Promise<void> {
    const before = states.get(key);
    const kept = { pages: before?.pages ?? [], head: before?.head ?? null };
    states.set(key, Object.assign({ loading: true, error: false }, kept));
    try {
      const { pages = [], space } = await open(scope);
      if (!isLatest()) return;
      states.set(key, {
        pages,
        head: space?.head ?? null,
        loading: false,
        error: false,
      });
      if (pages.length > 0 && !toggled.has(key)) expanded[key] = true;
    } catch {
      // The sidebar says which space is missing, and offers to try again.
      if (isLatest()) states.set(key, Object.assign({ loading: false, error: true }, kept));
    }
  }

  return {
    /** The page on screen asks for the rest, and does it. */
    task: shallowRef<WikiTask | null>(null),
    /** A page that was just made, by its space and path. It opens to be written. */
    newPage: shallowRef<string | null>(null),
    states: states as ReadonlyMap<string, WikiSpaceState>,
    expanded: expanded as Readonly<Record<string, boolean>>,

    toggle(key: string, isExpanded: boolean): void {
      toggled.add(key);
      expanded[key] = isExpanded;
    },

    /** Reads all spaces, and forgets those that are gone. */
    async load(spaces: readonly WikiSpaceRef[]): Promise<void> {
      const mine = ++pass;
      const listed = new Set(spaces.map(({ key }) => key));
      for (const key of [...states.keys()]) if (!listed.has(key)) states.delete(key);
      for (const key of Object.keys(expanded)) if (!listed.has(key)) delete expanded[key];
      for (const { key } of spaces) expanded[key] ??= key === activeSpace.value || key === "org";
      await Promise.all(spaces.map((space) => fill(space, () => mine === pass)));
    },

    /** Reads one space again, after a change. */
    async reload(scope: WikiScope): Promise<void> {
      const mine = pass;
      await fill({ key: spaceKey(scope), scope }, () => mine === pass);
    },
  };
}
