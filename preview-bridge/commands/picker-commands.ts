/*
 * Turns commands into calls on the one picker passed in, which holds the state of pointing and
 * marking. A highlight first resolves its uids and region, then scrolls if asked, and only then
 * hands over what to mark.
 */
import { elementForUid } from "../core/element-uids.ts";
import type { ElementPicker } from "../core/parts.ts";
import type { CommandArgs, Commands } from "./command.ts";

/** Letting the person point at elements, and showing them which are meant. */
export function pickerCommands(picker: ElementPicker): Commands {
  return {
    browser_set_picker: {
      failure: "Picker toggle failed: ",
      run({ active }) {
        picker.setActive(active === true);
        // Read back from the picker rather than echoed from the request.
        return { active: picker.active };
      },
    },
    browser_picker_key: {
      failure: "",
      run: ({ key }) => ({ handled: picker.pressKey(String(key ?? "")) }),
    },
    browser_dom_highlight: {
      failure: "Highlight failed: ",
      run(args) {
        const elements = elementsOf(args);
        const region = regionOf(args["region"]);
        // Uids that no longer resolve are dropped without an error; this fails only when no
        // element is left and no region was given.
        if (elements.length === 0 && !region) throw new Error("node not found or detached");
        if (args["reveal"] === true && elements[0]) reveal(elements[0]);
        // A region takes precedence over elements. The picker expects page coordinates, so with
        // scrollY at 600 a region at y 40 is passed on as y 640.
        picker.showHighlights(
          region ? [] : elements,
          region && { ...region, x: region.x + scrollX, y: region.y + scrollY },
        );
        return {};
      },
    },
    browser_dom_unhighlight: {
      failure: "",
      run() {
        picker.hideHighlight();
        return {};
      },
    },
  };
}

function elementsOf({ uid, uids }: CommandArgs): Element[] {
  // A non-empty list of uids wins over the single uid.
  const named = Array.isArray(uids) && uids.length > 0 ? uids : [uid];
  return named.map(elementForUid).filter((element) => element !== null);
}

function regionOf(region: unknown) {
  const { x, y, w, h } = (region ?? {}) as Record<string, unknown>;
  // A numeric x decides whether there is a region at all; y, w and h fall back to 0.
  return typeof x === "number" ? { x, y: Number(y) || 0, w: Number(w) || 0, h: Number(h) || 0 } : null;
}

function reveal(element: Element): void {
  const { bottom, left, right, top } = element.getBoundingClientRect();
  // An element that is even partly in view horizontally and vertically stays where it is.
  if (bottom < 0 || right < 0 || top > innerHeight || left > innerWidth) {
    element.scrollIntoView({ block: "center", inline: "nearest" });
  }
}
