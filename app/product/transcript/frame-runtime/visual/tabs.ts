/*
 * Turns the container's direct children that have a tab label into panels under a bar of buttons,
 * of which one panel shows at a time.
 */
import { html } from "./elements.ts";

/** Shows one of the container's labelled children at a time. */
export function tabs(container: HTMLElement): void {
  // The mark on the element keeps a second call from adding a second bar.
  if (container.dataset["tarnReady"]) return;
  container.dataset["tarnReady"] = "1";
  const panels = [...container.children].filter(
    (child): child is HTMLElement => child instanceof HTMLElement && child.dataset["tab"] !== undefined,
  );
  const bar = html("div", {
    class: "t-seg t-tabs-bar",
    role: "group",
    "aria-label": container.dataset["tarnTabs"] || "Views",
  });
  const show = (shown: number) => {
    for (const [index, panel] of panels.entries()) {
      panel.hidden = index !== shown;
      // Buttons are appended in the order of the panels, so both share an index.
      bar.children[index]!.setAttribute("aria-pressed", String(index === shown));
    }
  };
  for (const [index, panel] of panels.entries()) {
    const button = html("button", { type: "button" }, panel.dataset["tab"]!);
    button.onclick = () => show(index);
    bar.append(button);
  }
  container.prepend(bar);
  show(0);
}
