// Runs in every previewed page, before all else. Until the window that frames the page says hello, it only notes what the
// page logs, throws and requests, and lets cookies through.
import type { PreviewOrder } from "#shared/preview-messages.ts";
import { PageAgent } from "./agent/page-agent.ts";
import { captureConsole } from "./capture/console.ts";
import { captureErrors } from "./capture/errors.ts";
import { captureFetch } from "./capture/fetch-requests.ts";
import { PageChanges } from "./capture/page-changes.ts";
import { captureXhr } from "./capture/xhr-requests.ts";
import type { Commands } from "./commands/command.ts";
import { CommandRunner } from "./commands/command-runner.ts";
import { domCommands } from "./commands/dom-commands.ts";
import { evalCommand } from "./commands/eval-command.ts";
import { pickerCommands } from "./commands/picker-commands.ts";
import { pictureCommands } from "./commands/picture-commands.ts";
import { readingCommands } from "./commands/reading-commands.ts";
import { stepCommand } from "./commands/step-command.ts";
import { storageCommands } from "./commands/storage-commands.ts";
import { BackgroundFocus } from "./core/background-focus.ts";
import { keepFramedCookies } from "./core/framed-cookies.ts";
import { offerInspectMenu } from "./core/inspect-menu.ts";
import { keepInPreview } from "./core/new-tabs.ts";
import { reportLoading, reportNavigation } from "./core/page-navigation.ts";
import type { Core } from "./core/parts.ts";
import { relayPickerShortcut } from "./core/picker-shortcut.ts";
import { WindowLink } from "./core/window-link.ts";
import { pageReader } from "./page/page-reader.ts";
import { PagePicker } from "./picker/page-picker.ts";
import { DrawnPictures } from "./pictures/page-pictures.ts";
import { PictureLibraryLoader } from "./pictures/picture-library.ts";

/** The order matters: nothing may take the focus before the page's own calls are caught, nor report before "ready". */
function activate({ link, focus }: Core, pictureLibrary: PictureLibraryLoader): void {
  focus.install();
  link.post({ type: "tarn:bridge-ready", version: 1 });
  reportLoading(link);
  reportNavigation(link);
  link.tellWaiting();
  const changes = new PageChanges(link);
  const setCapturing = (active: boolean) => {
    link.capturing = active;
    link.quiet.inflight.clear();
    changes.restart();
  };
  const picker = new PagePicker(link);
  const pictures = new DrawnPictures(link, pictureLibrary);
  // Each part of the bridge adds what it can do.
  const commands: Commands = {
    ...domCommands,
    ...storageCommands,
    ...evalCommand,
    ...stepCommand(new PageAgent({ link, focus })),
    ...readingCommands(pageReader),
    ...pickerCommands(picker),
    ...pictureCommands(pictures),
    browser_capture_active: {
      failure: "",
      run({ active }) {
        setCapturing(active === true);
        return {};
      },
    },
  };
  const runner = new CommandRunner(link, commands);
  window.addEventListener("message", (event: MessageEvent<PreviewOrder | null>) => {
    const order = event.data;
    if (!link.isFrom(event) || typeof order !== "object" || order === null) return;
    if (order.type === "tarn:browser-command") void runner.run(order);
    else if (order.type === "tarn:browser-cancel") runner.cancel(order.commandId);
    else if (order.type === "tarn:background") focus.background = order.background === true;
    else if (order.type === "tarn:apps") link.apps = order.apps;
    else if (order.type === "tarn:capture-active") setCapturing(order.active === true);
    else if (order.type === "tarn:capture-frame") void pictures.captureFrame(order.frameId);
  });
  relayPickerShortcut(link);
  offerInspectMenu(link, picker);
  keepInPreview(link, focus);
}

function awaitWindow(parentOrigin: string, pictureLibrary: PictureLibraryLoader): void {
  const link = new WindowLink(parentOrigin);
  captureErrors(link);
  captureConsole(link);
  captureFetch(link);
  captureXhr(link);
  window.addEventListener("message", function begin(event: MessageEvent<PreviewOrder | null>) {
    const hello = event.data;
    // It comes again until it is answered.
    if (!link.isFrom(event) || hello?.type !== "tarn:bridge-init" || !isReadable()) return;
    window.removeEventListener("message", begin);
    link.capturing = hello.captureActive !== false;
    link.apps = hello.apps ?? link.apps;
    activate({ link, focus: new BackgroundFocus(hello.background === true) }, pictureLibrary);
  });
}

/** A page that comes slowly, or never ends, is read as far as it is there. */
const SLOW_MS = 3_000;
const isReadable = () => document.readyState !== "loading" || (document.body !== null && performance.now() > SLOW_MS);

/** Another site's frame is never the window's. The application's own scheme is not spelt in the same way everywhere. */
function isFramedElsewhere(parentOrigin: string): boolean {
  const around = location.ancestorOrigins[0] ?? "";
  return /^https?:/.test(around) && around !== parentOrigin;
}

/** Not `URL.origin`, which the application's own scheme does not have everywhere. */
function originOf(address: string | null | undefined): string | null {
  const url = URL.parse(address ?? "");
  return url && `${url.protocol}//${url.host}`;
}

const page = window as { __tarnPreviewBridge?: true };
if (!page.__tarnPreviewBridge) {
  page.__tarnPreviewBridge = true;
  const script = document.currentScript;
  const origin = originOf(script?.getAttribute("data-tarn-parent-origin"));
  const pictureLibrary = new PictureLibraryLoader(script?.getAttribute("data-tarn-dom-image-url") ?? "");
  if (window.parent !== window && origin !== null && !isFramedElsewhere(origin)) {
    // Pages sign in as soon as they load.
    if (location.protocol === "https:") keepFramedCookies();
    awaitWindow(origin, pictureLibrary);
  }
}
