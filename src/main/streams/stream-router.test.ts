/*
 * Follows streams from their opening to their end in a router whose ports are fakes. One end of
 * each channel goes to the controller and the other to the page, and the tests check which end was
 * posted to, closed or announced. No message travels between the two ends, so what the page would
 * read is taken from the calls on main's end.
 */
import { expect, test, vi } from "vitest";
import { UnavailableOperation } from "#ipc/envelope.ts";
import type { StreamSpec } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";
import { StreamRouter } from "./stream-router.ts";

const spec: StreamSpec = { kind: "directory" };

/**
 * Keeps the listener given to onClose, so that a test can play the other side's closing. Its own
 * close only counts calls and does not run that listener.
 */
function fakePort() {
  let closedByOther = () => {};
  return {
    post: vi.fn(),
    start() {},
    close: vi.fn(),
    onMessage() {},
    onClose(listener: () => void) {
      closedByOther = listener;
    },
    // Looks the listener up when called, because the router sets it after this object is made.
    closedByOther: () => closedByOther(),
  };
}

/** A router whose channels can be looked into: each is main's end and the page's. */
function router(openStream: (streamId: string, spec: StreamSpec, port: Port) => Promise<void> = async () => {}) {
  const channels: [ReturnType<typeof fakePort>, ReturnType<typeof fakePort>][] = [];
  const announce = vi.fn();
  const streams = new StreamRouter({
    openStream,
    announce,
    createChannel() {
      channels.push([fakePort(), fakePort()]);
      return channels.at(-1)!;
    },
    // The router asks for an id before it makes the channel, so "stream 0" belongs to channels[0].
    newId: () => `stream ${channels.length}`,
  });
  return { streams, channels, announce };
}

test("a stream joins the controller and the page", async () => {
  const openStream = vi.fn(async () => {});
  const { streams, channels, announce } = router(openStream);
  expect(await streams.openStream(spec)).toEqual({ streamId: "stream 0" });
  expect(openStream).toHaveBeenCalledWith("stream 0", spec, channels[0]![0]);
  expect(announce).toHaveBeenCalledWith("stream 0", channels[0]![1]);
});

// The columns are the error thrown, then the kind and text the page gets. A text of 5,000
// characters is cut to 4,096, and an empty one is replaced.
test.each([
  ["not offered", new UnavailableOperation("Not here yet."), "invalid", "Not here yet."],
  ["out of reach", new Error("x".repeat(5_000)), "transient", "x".repeat(4_096)],
  ["failing without a word", new Error(), "transient", "The live connection failed."],
])("the page learns why a stream is %s", async (_name, error, kind, message) => {
  const { streams, channels, announce } = router(() => Promise.reject(error));
  await streams.openStream(spec);
  const [[ours, theirs]] = channels as [(typeof channels)[0]];
  expect(ours.post.mock.calls).toEqual([[{ type: "error", kind, message }]]);
  expect(ours.close).toHaveBeenCalledOnce();
  // The page gets its end despite the failure, or it could not read the error posted above.
  expect(announce).toHaveBeenCalledWith("stream 0", theirs);
});

test("a reload ends the streams and allows new ones; a closing window gets none", async () => {
  const { streams, channels } = router();
  await streams.openStream(spec);
  await streams.openStream(spec);
  // The router forgets this stream now, so closeAll closes just the second: 0 and 1 calls.
  channels[0]![0].closedByOther();
  streams.closeAll();
  expect(channels.map(([ours]) => ours.close.mock.calls.length)).toEqual([0, 1]);

  // The first closeAll was not final, so this one still opens.
  await streams.openStream(spec);
  streams.closeAll({ final: true });
  expect(channels[2]![0].close).toHaveBeenCalledOnce();
  await expect(streams.openStream(spec)).rejects.toThrow("The window is closing.");
});

test("a stream that is still being opened is ended too, and the page hears of it", async () => {
  // Holds the controller's answer back. The router has stored the port before it waits, which is
  // how closeAll finds it.
  const opened = Promise.withResolvers<void>();
  const { streams, channels, announce } = router(() => opened.promise);
  const opening = streams.openStream(spec);
  streams.closeAll();
  expect(channels[0]![0].close).toHaveBeenCalledOnce();
  opened.resolve();
  await opening;
  expect(announce).toHaveBeenCalledOnce();
});
