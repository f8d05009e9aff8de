import type { AppWindow, Rect } from "../types.ts";
import type { DevToolsSession } from "./devtools.ts";

type Capture = Awaited<ReturnType<AppWindow["capture"]>>;

/** Draws a PNG anew as a JPEG. It runs in a page, apart from the page's scripts. */
const ENCODE = `async function encode(png, quality) {
  const image = await createImageBitmap(new Blob([Uint8Array.from(atob(png), (char) => char.charCodeAt(0))]));
  const canvas = new OffscreenCanvas(image.width, image.height);
  canvas.getContext("2d").drawImage(image, 0, 0);
  const bytes = new Uint8Array(await (await canvas.convertToBlob({ type: "image/jpeg", quality })).arrayBuffer());
  let text = "";
  for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192));
  return btoa(text);
}`;

/** Takes a picture of an area of the page's content. */
export async function captureArea(session: DevToolsSession, frameId: string, area: Rect): Promise<Capture> {
  const empty = area.width < 1 || area.height < 1;
  const { data } = empty
    ? { data: "" }
    : await session.send("Page.captureScreenshot", { format: "png", clip: { ...area, scale: 1 } });
  return {
    empty,
    png: () => Buffer.from(data, "base64"),
    async jpeg(quality) {
      const world = await session.send("Page.createIsolatedWorld", { frameId, worldName: "tarnwick-capture" });
      const { result } = await session.send("Runtime.evaluate", {
        contextId: world.executionContextId,
        expression: `(${ENCODE})(${JSON.stringify(data)}, ${quality / 100})`,
        awaitPromise: true,
        returnByValue: true,
      });
      return Buffer.from(String(result.value), "base64");
    },
  };
}
