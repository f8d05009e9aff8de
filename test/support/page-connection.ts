import { once } from "node:events";

export type PageConnection = {
  run<Value>(script: string): Promise<Value>;
  /** Writes into what has the focus. */
  type(text: string): Promise<void>;
  pressEnter(): Promise<void>;
  click(x: number, y: number): Promise<void>;
  close(): void;
};

const ENTER = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13, text: "\r" };

/**
 * A connection to a browser's first page that does nothing but run scripts, press keys and click, one after another. Playwright's
 * has Chromium report every message of the page's link to main, which takes longer than the operations themselves.
 */
export async function connectToPage(devTools: string): Promise<PageConnection> {
  const socket = new WebSocket(devTools);
  await once(socket, "open");
  let lastId = 0;

  const ask = async (method: string, params: object, sessionId?: string) => {
    const id = ++lastId;
    socket.send(JSON.stringify({ id, method, params, sessionId }));
    for (;;) {
      const [{ data }] = await once(socket, "message");
      const reply = JSON.parse(data);
      if (reply.id === id) return reply.result;
    }
  };
  const { targetInfos } = await ask("Target.getTargets", { filter: [{ type: "page" }] });
  const { sessionId } = await ask("Target.attachToTarget", { targetId: targetInfos[0].targetId, flatten: true });
  return {
    async run(expression) {
      const options = { awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await ask("Runtime.evaluate", { expression, ...options }, sessionId);
      if (exceptionDetails) throw new Error(`The page failed: ${result.description ?? result.value}`);
      return result.value;
    },
    type: (text) => ask("Input.insertText", { text }, sessionId),
    async pressEnter() {
      await ask("Input.dispatchKeyEvent", { type: "keyDown", ...ENTER }, sessionId);
      await ask("Input.dispatchKeyEvent", { type: "keyUp", ...ENTER }, sessionId);
    },
    async click(x, y) {
      const place = { x, y, button: "left", clickCount: 1 };
      await ask("Input.dispatchMouseEvent", { type: "mousePressed", ...place }, sessionId);
      await ask("Input.dispatchMouseEvent", { type: "mouseReleased", ...place }, sessionId);
    },
    close: () => socket.close(),
  };
}
