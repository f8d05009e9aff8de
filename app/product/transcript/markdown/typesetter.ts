import { shallowRef } from "vue";
import { loadPart } from "#kit/load-part.ts";

/** What typesets formulas. It comes with the first of them. */
export const typesetter = shallowRef<typeof import("katex").default>();
let loading: Promise<void> | undefined;

export function loadTypesetter(): Promise<void> {
  loading ??= load().catch((error: unknown) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

async function load(): Promise<void> {
  const [katex] = await loadPart(() => Promise.all([import("katex"), import("katex/dist/katex.min.css")]));
  // In other letters the lines around a formula would break elsewhere.
  await Promise.allSettled(["1em KaTeX_Main", "italic 1em KaTeX_Math"].map((font) => document.fonts.load(font)));
  typesetter.value = katex.default;
}
