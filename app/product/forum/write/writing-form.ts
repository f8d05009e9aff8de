import { onClickOutside, useEventListener } from "@vueuse/core";
import { type Ref, readonly, ref, watch } from "vue";

/** A form that has room for more while the person writes in it. */
export function useWritingForm(form: Readonly<Ref<HTMLElement | null>>, draft: Readonly<Ref<string>>) {
  const isExpanded = ref(false);
  const isBlank = () => draft.value.trim() === "";
  const holdsFocus = () => form.value?.contains(document.activeElement) ?? false;

  let isPressing = false;
  useEventListener(window, "pointerdown", () => (isPressing = true), { capture: true });
  useEventListener(window, ["pointerup", "pointercancel"], () => (isPressing = false), { capture: true });

  useEventListener(form, "focusin", () => {
    isExpanded.value = true;
  });
  useEventListener(form, "focusout", ({ relatedTarget }) => {
    // A window that loses the focus has it again where it was.
    if (!document.hasFocus() || form.value?.contains(relatedTarget as Node | null)) return;
    // What the person is clicking would move away under the pointer. The click itself comes next.
    if (!isPressing && isBlank()) isExpanded.value = false;
  });
  // Menus and dialogs that the form opens lie outside of it.
  onClickOutside(form, () => (isExpanded.value = false), { ignore: ["[role=dialog]", "[role=menu]"] });
  watch(draft, () => {
    if (isBlank()) isExpanded.value = holdsFocus();
  });
  return readonly(isExpanded);
}

/** Whether a key press sends what is written. */
export const isSendPress = ({ key, metaKey, ctrlKey, isComposing }: KeyboardEvent): boolean =>
  key === "Enter" && (metaKey || ctrlKey) && !isComposing;
