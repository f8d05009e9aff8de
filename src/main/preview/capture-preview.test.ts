/*
 * Takes pictures of a fake window whose state, page answers and image a test can set, and checks
 * the form of the picture, the refusals and the rounding of the captured area.
 */
import { expect, test } from "vitest";
import type { PageArea } from "#ipc/preview-capture.ts";
import type { Rect } from "#platform/types.ts";
import { FakeWindow } from "#test/fake-window.ts";
import { captureDipRect, capturePreview } from "./capture-preview.ts";

const AREA: PageArea = { x: 10.4, y: 20, width: 100, height: 50 };
const KEY = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

/** A window in view, whose page answers where the frame is seen before and after the picture. */
class PreviewWindow extends FakeWindow {
  /**
   * Used up in order: the first answers `begin`, the second `end`.
   */
  answers: (PageArea | null)[] = [AREA, AREA];
  picture = new Uint8Array([1, 2, 3]);
  whileCapturing = () => {};
  override visible = true;
  override focused = true;
  override async run<T>(): Promise<T> {
    return this.answers.shift() as T;
  }
  override async capture(_area?: Rect) {
    this.whileCapturing();
    // The JPEG consists of its quality alone, so a test can read from the bytes which one was
    // asked for.
    return { empty: false, png: () => this.picture, jpeg: (quality: number) => new Uint8Array([quality]) };
  }
}

const take = (window: PreviewWindow, request: { format: "jpg" | "png"; agent?: boolean }) =>
  capturePreview(window, { frameKey: KEY, ...request });

test("a picture is taken in the wanted form, with less detail for an agent", async () => {
  const taken = async (request: Parameters<typeof take>[1]) => [
    ...Buffer.from((await take(new PreviewWindow(), request)).base64, "base64"),
  ];
  expect(await taken({ format: "png" })).toEqual([1, 2, 3]);
  expect(await taken({ format: "jpg" })).toEqual([85]);
  expect(await taken({ format: "jpg", agent: true })).toEqual([60]);
});

// Each case spoils one thing in an otherwise good window. The picture goes one byte over the
// limit, and a frame that moved by 0.6 is refused like one that vanished.
test.each<[string, Partial<PreviewWindow>]>([
  ["Preview window is not visible.", { focused: false }],
  ["Preview frame is hidden or covered.", { answers: [null] }],
  ["Preview changed during capture.", { answers: [AREA, null] }],
  ["Preview changed during capture.", { answers: [AREA, { ...AREA, x: 11 }] }],
  ["Preview screenshot is too large.", { picture: new Uint8Array(8 * 1_024 * 1_024 + 1) }],
])("it is refused: %s", async (reason, state) => {
  await expect(take(Object.assign(new PreviewWindow(), state), { format: "png" })).rejects.toThrow(reason);
});

test("it is refused when the person leaves the window meanwhile", async () => {
  const window = new PreviewWindow();
  // Focus is lost after both checks that come before the picture, so only the one after it can
  // notice.
  window.whileCapturing = () => {
    window.focused = false;
  };
  await expect(take(window, { format: "png" })).rejects.toThrow("Preview window is not visible.");
});

test("its pixels lie within the area and the window", () => {
  const content = { width: 150, height: 400 };
  expect(captureDipRect(AREA, 1, content)).toEqual({ x: 11, y: 20, width: 99, height: 50 });
  // The left edge 15.6 rounds up to 16. The right edge 165.6 rounds down to 165 and is cut at the
  // content's 150, which leaves 134.
  expect(captureDipRect(AREA, 1.5, content)).toEqual({ x: 16, y: 30, width: 134, height: 75 });
});
