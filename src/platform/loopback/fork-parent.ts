import type { ParentChannel } from "../types.ts";
import { packFrame, readFrame } from "./fork-messages.ts";
import { type PortEnd, PortLink } from "./ports.ts";

/** The controller's link to the process that forked it. Node holds messages until the first listener. */
export function forkParentChannel(): ParentChannel {
  // A parent that is gone is told by "disconnect"; without the callback each send would raise it once more.
  const send = (message: unknown) => void process.send!(message, undefined, undefined, () => {});
  const ports = new PortLink((traffic) => send(packFrame(traffic)));
  const listeners: ((message: unknown, ports: PortEnd[]) => void)[] = [];

  const receive = (message: unknown) => {
    const frame = readFrame(message);
    if (frame && !("ports" in frame)) return ports.receive(frame);
    const plain = frame ? frame.message : message;
    const taken = frame ? frame.ports.map((number) => ports.take(number)) : [];
    for (const listener of listeners) listener(plain, taken);
  };

  return {
    post: send,
    onMessage(listener) {
      listeners.push(listener);
      if (listeners.length === 1) process.on("message", receive);
    },
    onGone: (listener) => process.once("disconnect", listener),
  };
}
