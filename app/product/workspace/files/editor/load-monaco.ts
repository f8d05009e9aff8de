import { loadPart } from "#kit/load-part.ts";

/** In this order each piece finds what it builds on, so that no single one holds up the page for long. */
const PIECES = [
  () => import("monaco-editor/features/tokenization/register.js"),
  () => import("monaco-editor/features/codeEditor/register.js"),
  () => import("monaco-editor/editor.js"),
  () => import("monaco-editor/features/find/register.js"),
  () => import("monaco-editor/features/suggest/register.js"),
  () => import("monaco-editor/features/hover/register.js"),
  () => import("monaco-editor/features/register.all.js"),
  () => import("monaco-editor/languages/register.all.js"),
  () => import("./monaco.ts"),
];

/** Brings in the code editor piece by piece. */
export async function loadMonaco(): Promise<void> {
  for (const load of PIECES) await loadPart<unknown>(load);
}
