import { onScopeDispose, type Ref, useId, watch } from "vue";

/** Tells a screen reader which list belongs to the editor, and which of its options is meant. */
export function usePromptAutocompleteAria(
  editor: Readonly<Ref<HTMLElement | null>>,
  open: Readonly<Ref<boolean>>,
  activeIndex: Readonly<Ref<number>>,
) {
  const listId = `prompt-autocomplete-${useId()}`;
  const optionId = (index: number) => `${listId}-option-${index}`;

  /** Another list may have taken the editor over. */
  function close(element: HTMLElement | null | undefined): void {
    if (element?.getAttribute("aria-controls") !== listId) return;
    element.removeAttribute("aria-controls");
    element.removeAttribute("aria-activedescendant");
  }

  watch(
    [editor, open, activeIndex],
    ([element, isOpen, index], [before]) => {
      if (before !== element) close(before);
      if (!element || !isOpen) return close(element);
      element.setAttribute("aria-controls", listId);
      if (index >= 0) element.setAttribute("aria-activedescendant", optionId(index));
      else element.removeAttribute("aria-activedescendant");
    },
    { immediate: true, flush: "post" },
  );
  onScopeDispose(() => close(editor.value));

  return { listId, optionId };
}
