import { type Ref, ref, watch } from "vue";

/** What the person writes is kept on this device from the first letter, until nothing is left of it. */
export function useKeptDraft(key: () => string): Ref<string> {
  const draft = ref("");
  // One watch for both: what was written in one place must never be kept in another.
  watch(
    [key, draft],
    ([place, text], [before]) => {
      if (place !== before) draft.value = localStorage.getItem(place) ?? "";
      else if (text) keep(place, text);
      else localStorage.removeItem(place);
    },
    { immediate: true, flush: "sync" },
  );
  return draft;
}

function keep(place: string, text: string): void {
  try {
    localStorage.setItem(place, text);
  } catch (error) {
    console.warn("The draft of a post could not be kept", error);
  }
}
