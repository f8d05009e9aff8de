import { loadPart } from "#kit/load-part.ts";
import { ansiTerminalTheme } from "../../transcript/tools/ansi-style.ts";

const FONT_SIZE = 13;

export type TerminalSize = { cols: number; rows: number };

/** What draws a terminal and takes the person's keys. */
export type TerminalEmulator = TerminalSize & {
  /** Calls back once the text was drawn. */
  write(text: string | Uint8Array, drawn?: () => void): void;
  onInput(listener: (text: string) => void): void;
  onResize(listener: (size: TerminalSize) => void): void;
  /** Fills its element again. */
  fit(): void;
  focus(): void;
  /** Takes the colours of the window as they are now. */
  recolour(): void;
  dispose(): void;
};

/** Draws a terminal in the element. Its program is loaded with the first one. */
export async function createTerminalEmulator(element: HTMLElement): Promise<TerminalEmulator> {
  const style = getComputedStyle(element);
  const [{ Terminal }, { FitAddon }, { UnicodeGraphemesAddon }] = await Promise.all([
    loadPart(() => import("@xterm/xterm")),
    loadPart(() => import("@xterm/addon-fit")),
    loadPart(() => import("@xterm/addon-unicode-graphemes")),
    loadPart(() => import("@xterm/xterm/css/xterm.css")),
    // It measures the letters once, as soon as it is there.
    document.fonts.load(`${FONT_SIZE}px ${style.fontFamily}`),
  ]);
  const terminal = new Terminal({
    convertEol: false,
    // The table of widths below is one.
    allowProposedApi: true,
    cursorBlink: !matchMedia("(prefers-reduced-motion: reduce)").matches,
    fontSize: FONT_SIZE,
    fontFamily: style.fontFamily,
    theme: themeOf(element),
    // Its own way opens an empty window first, and the application opens none.
    linkHandler: { activate: (_event, url) => void window.open(url, "_blank", "noopener") },
  });
  const filling = new FitAddon();
  terminal.loadAddon(filling);
  // Its own table is old: after an emoji the cursor would not stand where the shell expects it.
  terminal.loadAddon(new UnicodeGraphemesAddon());
  terminal.open(element);
  return {
    get cols() {
      return terminal.cols;
    },
    get rows() {
      return terminal.rows;
    },
    write: (text, drawn) => terminal.write(text, drawn),
    onInput: (listener) => void terminal.onData(listener),
    onResize: (listener) => void terminal.onResize(listener),
    fit() {
      // Out of view it has no size, and the shell would break its lines at two letters.
      if (element.offsetWidth > 0 && element.offsetHeight > 0) filling.fit();
    },
    focus: () => terminal.focus(),
    recolour() {
      terminal.options.theme = themeOf(element);
    },
    dispose: () => terminal.dispose(),
  };
}

/** The emulator needs colours as values, which only an element can tell. */
function themeOf(element: HTMLElement): Record<string, string> {
  const probe = document.createElement("span");
  element.append(probe);
  const theme = ansiTerminalTheme((variable) => {
    probe.style.color = `var(${variable})`;
    return getComputedStyle(probe).color;
  });
  probe.remove();
  return theme;
}
