/** The element that holds a wireframe which still grows. */
export const LIVE_ROOT_ID = "__twireframe_root";

/** A point of a wireframe, and what was there: fractions of the wireframe, and of the element. */
export type AnnotationPoint = {
  x: number;
  y: number;
  viewportWidth: number;
  viewportHeight: number;
  anchorX?: number | undefined;
  anchorY?: number | undefined;
  offsetX?: number | undefined;
  offsetY?: number | undefined;
  selector?: string | undefined;
  text?: string | undefined;
};

export type AnnotationPin = Pick<AnnotationPoint, "x" | "y" | "selector" | "offsetX" | "offsetY"> & {
  id: string;
  /** What the pin says to who can't see where it is. */
  label: string;
};

/** What the window tells a wireframe's frame. */
export type ToWireframe =
  | { __tarnWireframeUpdate: true; html: string; final: boolean }
  | {
      __tarnWireframeAnnotations: readonly AnnotationPin[];
      /** The next click chooses a point for a comment, and does nothing else. */
      picking: boolean;
    };

/** What a wireframe's frame tells the window. */
export type FromWireframe =
  /** The height of the page, or of the whole of it once no more of it comes. */
  | { __twireframe: true; height: number; final?: true }
  | ({ __tarnWireframeAnnotationPoint: true } & AnnotationPoint)
  | { __tarnWireframeAnnotationOpen: true; id: string; anchorX: number; anchorY: number };
