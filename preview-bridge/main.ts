// Runs in every previewed page. Until the window that frames the page says hello, it only listens.
import type { PreviewOrder } from "#shared/preview-messages.ts";
import type { Commands } from "./commands/command.ts";
import { CommandRunner } from "./commands/command-runner.ts";
import { BackgroundFocus } from "./core/background-focus.ts";
import type { Core } from "./core/parts.ts";
import { WindowLink } from "./core/window-link.ts";

/** The order matters: nothing may take the focus before the page's own calls are caught, nor report before "ready". */
function activate({ link, focus }: Core): void {
  focus.install();
  link.post({ type: "tarn:bridge-ready", version: 1 });
  // Each part of the bridge adds what it can do.
  const commands: Commands = {};
  takeOrders(link, focus, new CommandRunner(link, commands));
}

function takeOrders(link: WindowLink, focus: BackgroundFocus, runner: CommandRunner): void {
  window.addEventListener("message", (event: MessageEvent<PreviewOrder | null>) => {
    const order = event.data;
    if (!link.isFrom(event) || typeof order !== "object" || order === null) return;
    if (order.type === "tarn:browser-command") void runner.run(order);
    else if (order.type === "tarn:browser-cancel") runner.cancel(order.commandId);
    else if (order.type === "tarn:background") focus.background = order.background === true;
  });
}

function awaitWindow(parentOrigin: string): void {
  window.addEventListener("message", function begin({ data, source, origin }: MessageEvent<PreviewOrder | null>) {
    if (source !== window.parent || origin !== parentOrigin || data?.type !== "tarn:bridge-init") return;
    window.removeEventListener("message", begin);
    activate({
      link: new WindowLink(parentOrigin, data.captureActive !== false),
      focus: new BackgroundFocus(data.background === true),
    });
  });
}

/** Not `URL.origin`, which the application's own scheme does not have everywhere. */
function originOf(address: string | null | undefined): string | null {
  const url = URL.parse(address ?? "");
  return url && `${url.protocol}//${url.host}`;
}

const page = window as { __tarnPreviewBridge?: true };
if (!page.__tarnPreviewBridge) {
  page.__tarnPreviewBridge = true;
  const origin = originOf(document.currentScript?.getAttribute("data-tarn-parent-origin"));
  if (window.parent !== window && origin !== null) awaitWindow(origin);
}
