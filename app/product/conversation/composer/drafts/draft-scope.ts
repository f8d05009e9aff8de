import { computed, type Ref, watch } from "vue";

const KEY = "tarn-local:draft-scope";

/** Whose drafts these are. While the controller can't say so, they are still those of whoever had them last. */
export function useDraftScope(scopeKey: Readonly<Ref<string | null>>): Readonly<Ref<string | null>> {
  const last = readLast();
  watch(scopeKey, (scope) => scope !== null && keepLast(scope), { immediate: true });
  return computed(() => scopeKey.value ?? last);
}

function readLast(): string | null {
  try {
    return localStorage.getItem(KEY);
  } catch {
    return null;
  }
}

function keepLast(scope: string): void {
  try {
    localStorage.setItem(KEY, scope);
  } catch (error) {
    console.warn("Drafts are kept only while the controller is there", error);
  }
}
