/*
 * Drives channels and links through their public calls: messages, closes and ports handed from one
 * link to another. Deliveries run as microtasks, so the tests that watch them act first, await
 * `settled`, and only then look at what arrived. Two `PortLink`s joined in memory stand in for a
 * process boundary, where a number given by one side is taken by the other.
 */
import { expect, test, vi } from "vitest";
import { createChannel, PortLink, type PortTraffic } from "./ports.ts";

/**
 * An immediate runs after the microtask queue has drained, including microtasks queued meanwhile,
 * so one await covers every hop of a chain.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

test("messages wait for start, arrive as copies, and the close comes last", async () => {
  const [a, b] = createChannel();
  const seen: unknown[] = [];
  b.onMessage((message) => seen.push(message));
  b.onClose(() => seen.push("closed"));
  const message = { at: new Date(5), list: [1] };
  a.post(message);
  // `post` has cloned the message by now, so the receiver still gets `[1]`.
  message.list.push(2);
  a.post("last");
  a.close();
  a.post("after the close");
  await settled();
  // Three entries wait in `b`; the close stands behind two messages, so it waits for `start` too.
  expect(seen).toEqual([]);
  b.start();
  await settled();
  expect(seen).toEqual([{ at: new Date(5), list: [1] }, "last", "closed"]);
});

test("whoever listens after the close hears of it too", async () => {
  const [a, b] = createChannel();
  a.close();
  await settled();
  const closed = vi.fn();
  b.onClose(closed);
  b.start();
  await settled();
  expect(closed).toHaveBeenCalledOnce();
});

test("a message that cannot be copied throws at its sender", () => {
  const [a] = createChannel();
  expect(() => a.post({ run: () => {} })).toThrow("could not be cloned");
});

/** Two sides of one link, as main and a page have them; `cut` breaks it for both. */
function linked() {
  // `page` is read only when traffic is sent, after both constants are set.
  const main: PortLink = new PortLink((traffic: PortTraffic) => queueMicrotask(() => page.receive(traffic)));
  const page: PortLink = new PortLink((traffic: PortTraffic) => queueMicrotask(() => main.receive(traffic)));
  const cut = () => {
    main.closeAll();
    page.closeAll();
  };
  return { main, page, cut };
}

test("a handed port joins both links: the controller's messages reach the page, and either close reaches the other", async () => {
  const toController = linked();
  const toPage = linked();
  const join = async () => {
    const [forController, forPage] = createChannel();
    let numbers: number[] = [];
    // The callback runs inside `hand`, so `numbers` is filled before `take` needs it.
    toController.main.hand([forController], (given) => (numbers = given));
    const inController = toController.page.take(numbers[0]!);
    toPage.main.hand([forPage], (given) => (numbers = given));
    const inPage = toPage.page.take(numbers[0]!);
    const closed = { controller: vi.fn(), page: vi.fn(), owner: vi.fn() };
    const atPage: unknown[] = [];
    inController.onClose(closed.controller);
    inPage.onClose(closed.page);
    inPage.onMessage((message) => atPage.push(message));
    forController.onClose(closed.owner);
    inController.start();
    inPage.start();
    return { inController, inPage, forController, closed, atPage };
  };

  const ended = await join();
  ended.inController.post(1);
  ended.inController.post(2);
  ended.inController.close();
  await settled();
  expect(ended.atPage).toEqual([1, 2]);
  expect(ended.closed.page).toHaveBeenCalledOnce();
  expect(ended.closed.owner).toHaveBeenCalledOnce();
  // Closing an end tells the other side, not its own listeners.
  expect(ended.closed.controller).not.toHaveBeenCalled();

  const left = await join();
  left.inPage.close();
  await settled();
  expect(left.closed.controller).toHaveBeenCalledOnce();
  expect(left.closed.page).not.toHaveBeenCalled();

  const released = await join();
  released.forController.close();
  await settled();
  expect(released.closed.controller).toHaveBeenCalledOnce();
  expect(released.closed.page).toHaveBeenCalledOnce();

  const lost = await join();
  // Only one link breaks; the page hears through `forController`, which closes its channel to
  // `forPage`.
  toController.cut();
  await settled();
  expect(lost.closed.controller).toHaveBeenCalledOnce();
  expect(lost.closed.page).toHaveBeenCalledOnce();
});

test("ports stay with their owner when the message that announces them fails", async () => {
  const { main } = linked();
  const [a, b] = createChannel();
  expect(() =>
    main.hand([a], () => {
      // The throw comes before `hand` registers or carries the port, so `a` keeps working as a
      // local end.
      throw new Error("no");
    }),
  ).toThrow("no");
  const seen = vi.fn();
  b.onMessage(seen);
  b.start();
  a.post("still here");
  await settled();
  expect(seen).toHaveBeenCalledWith("still here");
});
