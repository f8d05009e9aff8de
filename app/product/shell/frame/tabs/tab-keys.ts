/** The tab that a key opens from a focused one, or undefined when the key opens none. */
export function tabAfterKey(key: string, tabs: readonly string[], focused: string): string | undefined {
  const at = tabs.indexOf(focused);
  if (key === "Enter" || key === " ") return focused;
  if (key === "ArrowLeft") return tabs.at(at - 1);
  if (key === "ArrowRight") return tabs[(at + 1) % tabs.length];
  if (key === "Home") return tabs[0];
  return key === "End" ? tabs.at(-1) : undefined;
}
