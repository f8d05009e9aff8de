/*
 * Draws an arrow and a ripple over the page as two overlay elements, each made once and then
 * reused. press draws nothing until show has made both, while moveTo calls show by itself when the
 * arrow is missing or was taken out of the page. Positions go into left and top in pixels, and
 * negative margins shift each drawing so that its own spot lies on the point.
 */
import { ON_TOP, overlay, raise } from "../core/overlay.ts";

const ARROW = "M2 2V19.5L6.6 15.2L9.5 21.6L12.1 20.4L9.3 14.2L15.6 14Z";
const SVG = "http://www.w3.org/2000/svg";

/** In the viewport. */
export type Point = { x: number; y: number };

/** The arrow and the ripple by which the person sees what an agent does. Only pages that an agent uses have them. */
export class DrawnPointer {
  #arrow: HTMLElement | undefined;
  #ripple: HTMLElement | undefined;

  /** Comes to the front, also of a dialog that has opened since. */
  show(): void {
    // Without a body there is nowhere to put them, which is why moveTo looks for the arrow again
    // after calling this.
    if (!document.body) return;
    this.#ripple ??= drawnRipple();
    this.#arrow ??= drawnArrow();
    for (const drawn of [this.#ripple, this.#arrow]) raise(drawn, document.body);
  }

  moveTo({ x, y }: Point): void {
    // The page may have cleared its body since.
    if (!this.#arrow?.isConnected) this.show();
    if (this.#arrow) Object.assign(this.#arrow.style, { left: `${x}px`, top: `${y}px` });
  }

  press({ x, y }: Point): void {
    if (!this.#arrow || !this.#ripple) return;
    // It shrinks towards its tip, the transformOrigin of 2px 2px, and stays small until release.
    this.#arrow.style.scale = "0.85";
    Object.assign(this.#ripple.style, { left: `${x}px`, top: `${y}px` });
    this.#ripple.animate(
      [
        { opacity: 0.9, scale: 0.3 },
        { opacity: 0, scale: 2.4 },
      ],
      { duration: 450, easing: "ease-out" },
    );
  }

  release(): void {
    if (this.#arrow) this.#arrow.style.scale = "1";
  }
}

/**
 * It has opacity 0 at rest, so it shows just while press animates it.
 */
const drawnRipple = () =>
  overlay("__tarnAgentRipple", {
    width: "14px",
    height: "14px",
    margin: "-7px 0 0 -7px",
    border: "2px solid rgb(37 99 235 / 90%)",
    borderRadius: "50%",
    background: "rgb(37 99 235 / 18%)",
    opacity: "0",
    zIndex: String(ON_TOP - 1),
  });

function drawnArrow(): HTMLElement {
  const arrow = overlay("__tarnAgentPointer", {
    width: "24px",
    height: "24px",
    margin: "-2px 0 0 -2px",
    filter: "drop-shadow(0 1px 2px rgb(0 0 0 / 35%))",
    transformOrigin: "2px 2px",
    transition: "scale 0.06s ease-out",
    zIndex: String(ON_TOP),
  });
  arrow.append(arrowDrawing());
  return arrow;
}

function arrowDrawing(): SVGElement {
  // Made with createElement, it would be an unknown HTML element and draw nothing.
  const drawing = document.createElementNS(SVG, "svg");
  drawing.setAttribute("viewBox", "0 0 24 24");
  const arrow = document.createElementNS(SVG, "path");
  const look = { d: ARROW, fill: "#fff", stroke: "#1f2937", "stroke-width": "1.4", "stroke-linejoin": "round" };
  for (const [name, value] of Object.entries(look)) arrow.setAttribute(name, value);
  drawing.append(arrow);
  return drawing;
}
