import type { PageRect } from "#shared/preview-element.ts";
import { messageOf } from "../core/message-of.ts";
import type { PagePictures } from "../core/parts.ts";
import type { WindowLink } from "../core/window-link.ts";
import { isTransparentColor } from "../page/visibility.ts";
import { withLoadedImages } from "./loaded-images.ts";
import type { PictureLibraryLoader, PictureOptions } from "./picture-library.ts";
import { selectArea } from "./select-area.ts";
import { withWholePage } from "./whole-page.ts";

const WIDEST = 1_280;

/** Draws the page's own elements into pictures. */
export class DrawnPictures implements PagePictures {
  readonly selectArea = selectArea;
  readonly #link: WindowLink;
  readonly #library: PictureLibraryLoader;
  /** Frames are not queued: each walks the whole page. */
  #isDrawingFrame = false;

  constructor(link: WindowLink, library: PictureLibraryLoader) {
    this.#link = link;
    this.#library = library;
  }

  async screenshot({ format, fullPage, agent }: { format: unknown; fullPage: boolean; agent: boolean }) {
    // A model sees a picture smaller than it is, a person looks closely.
    const options = { quality: agent ? 0.6 : 0.85, dpr: agent ? 1 : sharpness() };
    if (!fullPage) return withoutHead(await this.#draw(format, { ...options, clip: viewport() }));
    const draw = () => {
      const width = Math.min(document.documentElement.scrollWidth, WIDEST);
      return this.#draw(format, { ...options, embedFonts: !agent, width });
    };
    return withoutHead(await withWholePage(draw));
  }

  async screenshotOf({ x, y, w, h }: PageRect, format: unknown): Promise<string> {
    if (![x, y, w, h].every(Number.isFinite) || w <= 0 || h <= 0) throw new Error("Invalid selection");
    const clip = { x: x + scrollX, y: y + scrollY, width: w, height: h };
    return withoutHead(await this.#draw(format, { quality: 0.9, dpr: sharpness(), clip }));
  }

  async captureFrame(frameId: unknown): Promise<void> {
    if (this.#isDrawingFrame) return;
    this.#isDrawingFrame = true;
    const frame = await this.#draw("jpeg", { quality: 0.6, dpr: 1, clip: viewport() }).then(
      (dataUrl) => ({ dataUrl }),
      (error: unknown) => ({ error: messageOf(error) }),
    );
    this.#isDrawingFrame = false;
    this.#link.post({ type: "tarn:frame-result", frameId, ...frame });
  }

  async #draw(format: unknown, options: Partial<PictureOptions>): Promise<string> {
    const library = await this.#library.load();
    const draw = format === "png" ? library.toPng : library.toJpg;
    const { src } = await withLoadedImages(() =>
      draw(document.body, {
        embedFonts: false,
        quality: 0.85,
        scale: 1,
        dpr: 1,
        backgroundColor: pageColor(),
        // Draws everything anew each time. Without the two, the library warns in the page's console of many pictures.
        burst: true,
        invalidate: true,
        ...options,
      }),
    );
    return src;
  }
}

const sharpness = () => Math.min(devicePixelRatio || 1, 2);

/** As a rectangle: the library takes the whole page for the viewport where a page has no doctype. */
function viewport() {
  const { clientWidth: width, clientHeight: height } = document.scrollingElement ?? document.documentElement;
  return { x: scrollX, y: scrollY, width, height };
}

/** What shows through and around the body. */
function pageColor(): string {
  const colors = [document.documentElement, document.body].map((element) => getComputedStyle(element).backgroundColor);
  return colors.find((color) => !isTransparentColor(color)) ?? "white";
}

const withoutHead = (dataUrl: string) => dataUrl.replace(/^data:image\/[a-z]+;base64,/, "");
