import { MessageChannelMain, type MessagePortMain } from "electron";
import { shellPort } from "../shell-port.ts";
import type { Port } from "../types.ts";

const shellPorts = new WeakMap<Port, MessagePortMain>();

export function createChannel(): [Port, Port] {
  const { port1, port2 } = new MessageChannelMain();
  return [wrap(port1), wrap(port2)];
}

/** Hands ports to another process, with the message that `post` sends. */
export function handOver(ports: readonly Port[], post: (transfer: MessagePortMain[]) => void): void {
  const transfer = ports.map((port) => {
    const ours = shellPorts.get(port);
    if (!ours) throw new TypeError("Only a port of this platform can be handed over.");
    return ours;
  });
  post(transfer);
  // The shell tells their former owner nothing more of them, not even their end.
  for (const port of transfer) port.emit("close");
}

function wrap(port: MessagePortMain): Port {
  const wrapped = shellPort(port);
  shellPorts.set(wrapped, port);
  return wrapped;
}
