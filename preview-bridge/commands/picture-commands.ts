/*
 * Passes picture requests to the given PagePictures and answers with an image, or with just the
 * area the person chose.
 */
import type { PageRect } from "#shared/preview-element.ts";
import type { PagePictures } from "../core/parts.ts";
import type { Commands } from "./command.ts";

export function pictureCommands(pictures: PagePictures): Commands {
  return {
    browser_screenshot: {
      failure: "Screenshot failed: ",
      async run({ format, fullPage, agent }) {
        return { image: await pictures.screenshot({ format, fullPage: fullPage === true, agent: agent === true }) };
      },
    },
    browser_screenshot_area: {
      failure: "Area screenshot failed: ",
      async run({ rect, selectOnly, format }, signal) {
        const area = rect ? (rect as PageRect) : await pictures.selectArea(signal);
        // selectOnly counts only when the person has dragged out the area; a rect given by the
        // caller leads to an image regardless.
        return !rect && selectOnly === true ? { rect: area } : { image: await pictures.screenshotOf(area, format) };
      },
    },
  };
}
