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
  document.addEventListener("copy", (event) => {
    const text = textWithFormulas(getSelection());
    if (text === null) return;
    event.clipboardData!.setData("text/plain", text);
    event.preventDefault();
  });
  typesetter.value = katex.default;
}

/**
 * What is selected, if there are formulas in it: these as they were written. Drawn, they hold each letter twice, and each
 * on a line of its own.
 */
export function textWithFormulas(selection: Selection | null): string | null {
  if (!selection?.rangeCount) return null;
  const copy = document.createElement("div");
  copy.append(selection.getRangeAt(0).cloneContents());
  const formulas = copy.querySelectorAll(".katex:has(annotation)");
  if (formulas.length === 0) return null;
  for (const formula of formulas) formula.replaceWith(formula.querySelector("annotation")!.textContent);
  for (const other of copy.querySelectorAll("button:not(.written-link), iframe")) other.remove();
  document.body.append(copy);
  // biome-ignore lint/performance/useDomNodeTextContent: only what is laid out has lines
  const text = copy.innerText;
  copy.remove();
  return text;
}
