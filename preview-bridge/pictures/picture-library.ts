const LOAD_MS = 15_000;

type Rect = { x: number; y: number; width: number; height: number };

export type PictureOptions = {
  embedFonts: boolean;
  quality: number;
  scale: 1;
  /** How many pixels of the picture make one of the page. */
  dpr: number;
  width?: number;
  /** In page coordinates. */
  clip?: Rect;
  backgroundColor: string;
  burst: true;
  invalidate: true;
};

type Render = (element: Element, options: PictureOptions) => Promise<HTMLImageElement>;

/** What turns a page's elements into pictures. */
export type PictureLibrary = { toPng: Render; toJpg: Render };

/** Loads the library when the first picture is wanted. A failed load is forgotten, so that the next picture tries again. */
export class PictureLibraryLoader {
  readonly #address: string;
  #loading: Promise<PictureLibrary> | null = null;

  constructor(address: string) {
    this.#address = address;
  }

  load(): Promise<PictureLibrary> {
    const present = presentLibrary();
    if (present) return Promise.resolve(present);
    this.#loading ??= loadFrom(this.#address).catch((error: unknown) => {
      this.#loading = null;
      throw error;
    });
    return this.#loading;
  }
}

const presentLibrary = () => (window as { snapdom?: PictureLibrary }).snapdom;

async function loadFrom(address: string): Promise<PictureLibrary> {
  const script = document.createElement("script");
  script.async = true;
  script.src = address;
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  script.onload = () => resolve();
  script.onerror = () => reject(new Error("The library for pictures could not be loaded."));
  const timer = setTimeout(() => reject(new Error("The library for pictures took too long to load.")), LOAD_MS);
  try {
    (document.head ?? document.documentElement).append(script);
    await promise;
    const library = presentLibrary();
    if (!library) throw new Error("The library for pictures was loaded but does not work in this page.");
    return library;
  } catch (error) {
    script.remove();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
