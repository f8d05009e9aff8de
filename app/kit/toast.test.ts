/*
 * Checks how `toast` maps its own ids to the numbered entries of the stack underneath, and which
 * callback a closing toast calls. No card is drawn: the tests read the newest entry from the stack
 * and call its `onEnd` and `onDismiss` by hand.
 */
import { expect, test, vi } from "vitest";
import { toast as stack, type ToastT } from "vue-sonner";
import { toast } from "./toast.ts";

const newest = () => stack.getToasts().at(-1) as ToastT;

test.each([
  ["expired", "onAutoClose"],
  ["dismissed", "onDismiss"],
  ["acted", "neither"],
])("a toast that %s calls %s", (end, called) => {
  const ends = { onAutoClose: vi.fn(), onDismiss: vi.fn() };
  toast.show("Thread unpinned", ends);
  // The end has to be told before the dismissal, because `onDismiss` chooses the callback by the
  // last end it was told.
  newest().componentProps.onEnd(end);
  newest().onDismiss?.(newest());
  expect(Object.entries(ends).flatMap(([name, callback]) => (callback.mock.calls.length ? [name] : []))).toEqual(
    called === "neither" ? [] : [called],
  );
});

test("an id keeps its place while it is shown, and begins anew after it was closed", () => {
  toast.show("Applying…", { id: "apply", description: "4 files" });
  const first = newest();
  toast.success("Applied", { id: "apply" });
  expect(newest()).toMatchObject({ id: first.id, componentProps: { content: { title: "Applied", tone: "success" } } });
  // Content is built anew by each call and not merged, so the earlier description goes.
  expect(newest().componentProps.content.description).toBeUndefined();

  newest().onDismiss?.(newest());
  toast.show("Applying…", { id: "apply" });
  expect(newest().id).not.toBe(first.id);
});

test("what is shown after a toast was withdrawn does not leave with it", () => {
  vi.stubGlobal("requestAnimationFrame", () => 0); // as in a hidden window
  toast.show("The agent asks", { id: "thread" });
  const first = newest();
  toast.dismiss("thread");
  toast.show("The agent is done", { id: "thread" });
  expect(newest().id).not.toBe(first.id);
  // The withdrawn toast reports its end late. Its entry number no longer matches the one under
  // "thread", so the second toast stays registered and the next call changes it in place.
  first.onDismiss?.(first);
  toast.show("The agent asks again", { id: "thread" });
  expect(stack.getToasts().filter(({ id }) => id === newest().id)).toHaveLength(1);
  expect((newest() as ToastT).componentProps.content.title).toBe("The agent asks again");
  vi.unstubAllGlobals();
});
