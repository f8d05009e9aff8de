import { Emitter } from "#shared/emitter.ts";
import type { ParentChannel, Port } from "../types.ts";
import { assertReadable, isFrame, packFrame, readFrame } from "./fork-messages.ts";
import { PortLink } from "./ports.ts";

/** The controller's link to the process that forked it. Node holds messages until the first listener. */
export function forkParentChannel(): ParentChannel {
  process.on("uncaughtException", outliveUnreadable);
  const send = (message: unknown) => {
    assertReadable(message);
    // A parent that is gone is told by "disconnect"; without the callback each send would raise it once more.
    process.send!(message, undefined, undefined, () => {});
  };
  const ports = new PortLink((traffic) => send(packFrame(traffic)));
  const messages = new Emitter<[message: unknown, ports: Port[]]>();

  const receive = (message: unknown) => {
    if (!isFrame(message)) return messages.tell(message, []);
    const frame = readFrame(message);
    if (!frame) return console.error("A message from main was malformed.");
    if (!("ports" in frame)) return ports.receive(frame);
    const taken = frame.ports.map((number) => ports.take(number));
    messages.tell(frame.message, taken);
  };

  return {
    post: send,
    onMessage(listener) {
      messages.on(listener);
      if (messages.size === 1) process.on("message", receive);
    },
    onGone: (listener) => process.once("disconnect", listener),
  };
}

/**
 * Node reads the channel by itself, and where it cannot read a message nobody else can catch that. Main sends none of
 * that kind. What arrived together with it is read with the next message.
 */
function outliveUnreadable(error: Error): void {
  if (!error.stack?.includes("parseChannelMessages")) throw error;
  console.error("A message from main could not be read.", error);
}
