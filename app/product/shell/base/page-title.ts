import { type MaybeRefOrGetter, onBeforeUnmount, toValue, watchEffect } from "vue";

/** Names the window after the calling page for as long as it is shown. */
export function usePageTitle(title: MaybeRefOrGetter<string>): void {
  const before = document.title;
  watchEffect(() => {
    document.title = toValue(title);
  });
  onBeforeUnmount(() => {
    // The next page may have set its own already.
    if (document.title === toValue(title)) document.title = before;
  });
}
