import { type Ref, watch } from "vue";

export type PersonalChoice<Value> = ReturnType<typeof personalChoice<Value>>;

/** A value that follows its default until the person changes it. `onChange` hears of the person's changes only. */
export function personalChoice<Value>(value: Ref<Value>, onChange: (value: Value) => void) {
  let isOwn = false;
  let isSetting = false;

  watch(
    value,
    (next) => {
      if (isSetting) return;
      isOwn = true;
      onChange(next);
    },
    { flush: "sync" },
  );
  function set(next: Value): void {
    isSetting = true;
    value.value = next;
    isSetting = false;
  }
  return {
    value,
    /** Changes it without the person. */
    set,
    follow: (next: Value) => void (isOwn || set(next)),
    forget(): void {
      isOwn = false;
    },
    reset(next: Value): void {
      isOwn = false;
      set(next);
    },
  };
}
