import { shallowReactive } from "vue";
import { type WorkspaceSurface, workspaceTool } from "./tools.ts";

/**
 * Holds each open tool in an element of its own, which outlives the pane that shows it. The place `park` takes in what
 * no pane shows.
 */
export class ToolStage {
  readonly #park: HTMLElement;
  readonly #elements = new Map<WorkspaceSurface, HTMLElement>();
  readonly #places = new Map<WorkspaceSurface, HTMLElement>();
  /** The tools that the person has in view. */
  readonly inView = shallowReactive(new Set<WorkspaceSurface>());

  constructor(park: HTMLElement) {
    this.#park = park;
  }

  elementOf(tool: WorkspaceSurface): HTMLElement {
    let element = this.#elements.get(tool);
    if (!element) {
      element = document.createElement("div");
      element.className = "h-full";
      element.toggleAttribute("data-laid-out", workspaceTool(tool).staysLaidOut);
      this.#park.append(element);
      this.#elements.set(tool, element);
    }
    return element;
  }

  show(tool: WorkspaceSurface, place: HTMLElement, active: boolean): void {
    this.#places.set(tool, place);
    moveInto(place, this.elementOf(tool));
    if (active) this.inView.add(tool);
    else this.inView.delete(tool);
  }

  /** Takes the tool back from a place that goes away, unless it has moved on. */
  leave(tool: WorkspaceSurface, place: HTMLElement): void {
    if (this.#places.get(tool) !== place) return;
    this.#places.delete(tool);
    this.inView.delete(tool);
    const element = this.#elements.get(tool);
    if (element) moveInto(this.#park, element);
  }

  remove(tool: WorkspaceSurface): void {
    this.#elements.get(tool)?.remove();
    this.#elements.delete(tool);
  }
}

/** Frames keep their page, editors their text, and a field the focus. */
function moveInto(place: Element, element: Element): void {
  if (element.parentNode === place) return;
  if (element.isConnected && place.isConnected) place.moveBefore(element, null);
  else place.append(element);
}
