import type { Plugin } from "vite";

const FILE = /reka-ui\/dist\/DismissableLayer\/DismissableLayer\.js$/;
const ASKED = "context.layersWithOutsidePointerEventsDisabled.has(layer)";
const LISTED = "Array.from(context.layersWithOutsidePointerEventsDisabled).includes(layer)";

/**
 * Lets closed dialogs go. Their library asks a reactive set for each element by itself, and Vue keeps what was asked for
 * as long as the set: a megabyte each time that the palette was open.
 */
export function closedLayers(): Plugin {
  return {
    name: "closed-layers",
    transform: {
      filter: { id: FILE },
      handler(code) {
        if (!code.includes(ASKED)) this.error("The library of dialogs has changed: look whether it keeps closed ones.");
        return { code: code.replace(ASKED, LISTED), map: null };
      },
    },
  };
}
