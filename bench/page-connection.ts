import { once } from "node:events";

export type PageConnection = { run<Value>(script: string): Promise<Value>; close(): void };

/**
 * A connection to a browser's first page that does nothing but run scripts. Playwright's has Chromium report every message
 * of the page's link to main, which takes longer than the operations themselves.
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
      return (await ask("Runtime.evaluate", { expression, ...options }, sessionId)).result.value;
    },
    close: () => socket.close(),
  };
}
