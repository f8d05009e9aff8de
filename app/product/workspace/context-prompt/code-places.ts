/*
 * Takes the id of a comment, finds the code it is about and hands that location to the diffs
 * through one injected ref. Ids come from a window event or from the focus in the navigation's
 * location; both ways end in `show`. Without a transcript page the ref is still provided, but
 * nothing here fills it.
 */
import { useEventListener } from "@vueuse/core";
import { type InjectionKey, inject, provide, type ShallowRef, shallowRef, watch } from "vue";
import { CommentLocationSchema } from "#shared/comment-location.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";
import { useTranscriptPage } from "../../transcript/provide-transcript.ts";
import type { ThreadWorkspace } from "../thread-workspace.ts";
import type { CodeLocation } from "./code-selection.ts";

/** The code that the diffs are to show next. */
type WantedCode = ShallowRef<CodeLocation | null>;
const wantedCodeKey: InjectionKey<WantedCode> = Symbol("tarn.wanted-code");

/**
 * The last argument makes the default a factory, so a caller without a provider gets a fresh ref
 * of its own.
 */
export const useWantedCode = (): WantedCode => inject(wantedCodeKey, () => shallowRef(null), true);

/** Leads from the comments on code to that code, for the tools beneath the calling component. */
export function provideCodePlaces({ pane, openSurface }: ThreadWorkspace): void {
  const wanted: WantedCode = shallowRef(null);
  provide(wantedCodeKey, wanted);
  const page = useTranscriptPage();
  if (!page) return;

  // Gives null for an id that is no string, an unknown comment, a location that fails the schema
  // or one of another kind; `show` ignores null.
  const locationOf = (commentId: unknown) => {
    const comment = typeof commentId === "string" ? page.comments.byId(commentId) : null;
    const { data } = CommentLocationSchema.safeParse(comment?.metadata["location"]);
    return data?.kind === "code" ? data : null;
  };
  function show(location: CodeLocation | null): void {
    if (!location) return;
    // Set before the tool opens, so that a view created by the opening already finds it.
    wanted.value = location;
    openSurface("changes");
  }
  useEventListener(window as EventTarget, "tarn:open-code-location", (event: CustomEvent) => {
    if (pane.active.value) show(locationOf(event.detail?.commentId));
  });
  const { location } = useProductServices().navigation;
  const linked = () => {
    const { codeCommentId } = location.value.focus;
    return codeCommentId && page.comments.byId(codeCommentId) ? codeCommentId : null;
  };
  // Runs again only when the id differs, and `immediate` covers a link that is there at setup.
  watch(linked, (commentId) => show(locationOf(commentId)), { immediate: true });
}
