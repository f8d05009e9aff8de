import type { Port } from "./types.ts";

/** A message port of the desktop shell, as main and the processes that the shell starts have it. */
export type ShellPort = {
  postMessage(message: unknown): void;
  start(): void;
  close(): void;
  on(event: "message", listener: (event: { data: unknown }) => void): void;
  on(event: "close", listener: () => void): void;
};

export function shellPort(port: ShellPort): Port {
  return {
    post: (message) => port.postMessage(message),
    start: () => port.start(),
    close: () => port.close(),
    onMessage: (listener) => port.on("message", ({ data }) => listener(data)),
    onClose: (listener) => port.on("close", listener),
  };
}
