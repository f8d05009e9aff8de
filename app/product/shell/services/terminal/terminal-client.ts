import type { OperationRequest } from "#ipc/operations.ts";
import type { TerminalItem } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { Emitter } from "#shared/emitter.ts";
import { callOperation } from "../../base/call-operation.ts";
import { createTerminalInput } from "./terminal-input.ts";
import { createTerminalOutput, type OutputListener } from "./terminal-output.ts";

/** The code is null when the shell's own end was not seen; the reason says what failed. */
export type TerminalExit = { code: number | null; reason?: string };
type ExitListener = (exit: TerminalExit) => void;

export type TerminalSession = {
  write(text: string): void;
  resize(cols: number, rows: number): void;
  /** Settles when the controller has ended the session; never fails. */
  close(): Promise<void>;
  /** The listener's promise tells when it has drawn the chunk; until then the shell may be held back. */
  onData(listener: OutputListener): () => void;
  /** A listener that comes after the exit is called at once. */
  onExit(listener: ExitListener): () => void;
};

export type TerminalClient = { open(request: OperationRequest<"terminal.open">): Promise<TerminalSession> };

/** Opens shells in the sandboxes of threads. */
export function createTerminalClient(bridge: WindowBridge): TerminalClient {
  return {
    async open(request) {
      const { sessionId } = await callOperation(bridge, "terminal.open", request);
      return openSession(bridge, sessionId);
    },
  };
}

async function openSession(bridge: WindowBridge, sessionId: string): Promise<TerminalSession> {
  const exits = new Emitter<[exit: TerminalExit]>();
  let exited: TerminalExit | undefined;
  let closing: Promise<void> | undefined;

  const input = createTerminalInput({
    send: (data) => callOperation(bridge, "terminal.input", { sessionId, data }),
    onFailure: ({ message }) => exit({ code: null, reason: message || "The terminal stopped answering." }),
  });
  const output = createTerminalOutput((bytes) => {
    callOperation(bridge, "terminal.ack", { sessionId, bytes }).catch(ignore);
  });
  const closeAtController = () => callOperation(bridge, "terminal.close", { sessionId }).then(ignore, ignore);

  function stop(): void {
    input.stop();
    output.stopAcknowledging();
  }

  function exit(how: TerminalExit): void {
    if (exited) return;
    exited = how;
    stop();
    exits.tell(how);
  }

  function receive(item: TerminalItem): void {
    if (item.type === "data") output.push(bytesOf(item.data));
    else exit({ code: item.code });
  }

  const stream = await bridge
    .openStream(
      { kind: "terminal", sessionId },
      {
        onItem: receive,
        onEnd: () => exit({ code: null }),
        onError: ({ message }) => exit({ code: null, reason: message }),
      },
    )
    .catch((error) => {
      stop();
      void closeAtController();
      throw error;
    });

  return {
    write: input.write,
    resize(cols, rows) {
      if (exited || closing) return;
      callOperation(bridge, "terminal.resize", { sessionId, cols, rows }).catch(ignore);
    },
    close() {
      if (closing) return closing;
      stop();
      stream.close();
      exits.clear();
      output.dropListeners();
      closing = closeAtController();
      return closing;
    },
    onData: output.listen,
    onExit(listener) {
      if (!exited) return exits.on(listener);
      listener(exited);
      return () => {};
    },
  };
}

/** For what a session can do without: the next size, acknowledgement or the controller's own limits make up for it. */
function ignore(): void {}

function bytesOf(base64: string): Uint8Array {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at += 1) bytes[at] = text.charCodeAt(at);
  return bytes;
}
