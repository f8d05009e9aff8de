import { onScopeDispose, type Ref, watch } from "vue";

type VisibilityGraceOptions = {
  visible: Readonly<Ref<boolean>>;
  reopen(): void;
  release(): void;
  graceMs?: number;
};

/** Gives a resource back once the page has been out of sight for a while, and takes it again when it comes back. */
export function useVisibilityGrace({ visible, reopen, release, graceMs = 10_000 }: VisibilityGraceOptions): void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));
  watch(
    visible,
    (isVisible) => {
      clearTimeout(timer);
      if (isVisible) reopen();
      else timer = setTimeout(release, graceMs);
    },
    { flush: "sync" },
  );
}
