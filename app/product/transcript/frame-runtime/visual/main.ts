import { reportHeight } from "../report-height.ts";
import { chart } from "./chart.ts";
import { diagram } from "./diagram.ts";
import { html, reducedMotion } from "./elements.ts";
import { load } from "./load.ts";
import { tabs } from "./tabs.ts";
import { applyTheme } from "./theme.ts";

const tell = (message: { type: string; height?: number }) => parent.postMessage(message, "*");

applyTheme(JSON.parse(document.getElementById("tarn-visual-theme")!.textContent!));

addEventListener("message", ({ source, data }) => {
  // The application's own window speaks past the page between them.
  if (source === top && data?.type === "tarn:visual-theme") applyTheme(data.theme);
});
addEventListener("keydown", ({ key }) => key === "Escape" && tell({ type: "tarn:visual-escape" }));
addEventListener("error", ({ message }) => {
  // The browser says this when a size changes again while it is told of; it tells the rest in the next frame.
  if (!message.startsWith("ResizeObserver loop")) tell({ type: "tarn:visual-error" });
});
addEventListener("unhandledrejection", () => tell({ type: "tarn:visual-error" }));

Object.assign(window, { Tarn: { diagram, chart, tabs, load, reducedMotion, version: 1 } });

/** Says in the page what could not be drawn there, and lets the error reach the window too. */
function reportFault(target: Element, problem: string, error: unknown): void {
  const callout = html("div", { class: "t-callout", "data-tone": "bad", role: "alert" }, problem);
  if (target.parentNode) target.before(callout);
  else document.getElementById("tarn-visual-root")!.append(callout); // the frame is as high as that
  setTimeout(() => {
    throw error;
  });
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

function drawDeclared(kind: "diagram" | "chart", draw: (target: Element, spec: never) => unknown): void {
  for (const script of document.querySelectorAll(`script[type="application/json"][data-tarn-${kind}]`)) {
    let spec: never;
    try {
      spec = JSON.parse(script.textContent!) as never;
    } catch (error) {
      const problem = `Visual could not render: the ${kind} JSON is invalid (${messageOf(error)})`;
      reportFault(script, problem, error);
      continue;
    }
    new Promise((resolve) => resolve(draw(script, spec))).catch((error: unknown) =>
      reportFault(script, `Visual could not render: ${messageOf(error)}`, error),
    );
  }
}

document.addEventListener("DOMContentLoaded", () => {
  drawDeclared("diagram", diagram);
  drawDeclared("chart", chart);
  for (const container of document.querySelectorAll<HTMLElement>("[data-tarn-tabs]")) tabs(container);

  const root = document.getElementById("tarn-visual-root")!;
  reportHeight(
    () => Math.max(root.getBoundingClientRect().height, root.scrollHeight),
    root,
    (height) => tell({ type: "tarn:visual-size", height }),
  );
});
