import { onScopeDispose, type Ref, ref, watch } from "vue";
import { unsentWords } from "../../shell/services/unsent-words/unsent-words.ts";

/**
 * What the person writes is kept on this device from the first letter, until nothing is left of it but the text that was
 * there before. Once it was sent, tell `unsentWords`: the page may be gone by then.
 */
export function useKeptDraft(key: () => string, before: () => string = () => ""): Ref<string> {
  const draft = ref("");
  const theirs = (text: string | null) => (text === before() ? "" : (text ?? ""));
  // One watch for both: what was written in one place must never be kept in another.
  watch(
    [key, draft],
    ([place, text], [placeBefore]) => {
      if (place !== placeBefore) draft.value = theirs(unsentWords.take(place));
      else unsentWords.write(place, theirs(text) || null);
    },
    { immediate: true, flush: "sync" },
  );
  const stopFollowing = unsentWords.follow((change) => {
    if (change.hasArrived && change.place === key() && change.before === draft.value) draft.value = "";
  });
  onScopeDispose(stopFollowing);
  return draft;
}
