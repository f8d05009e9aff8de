import { connect, createServer, type Server } from "node:net";
import { text } from "node:stream/consumers";

/** Answers one question on each connection to the path, both as JSON. Only this user can reach it. */
export async function answerQuestions(path: string, answer: (question: unknown) => unknown): Promise<Server> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    const chunks: Buffer[] = [];
    // Whoever hung up wants no answer.
    socket.on("error", () => {});
    socket.on("data", (chunk) => chunks.push(chunk));
    socket.on("end", async () => {
      socket.end(JSON.stringify(await replyTo(Buffer.concat(chunks).toString("utf8"), answer)));
    });
  });
  // `listen` makes the socket before it returns, so that it is never open to others, not even for a moment.
  const mask = process.umask(0o177);
  const listening = new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(path, resolve);
  });
  process.umask(mask);
  await listening;
  return server;
}

async function replyTo(text: string, answer: (question: unknown) => unknown) {
  try {
    return { value: (await answer(JSON.parse(text))) ?? null };
  } catch (error) {
    return { error: String(error) };
  }
}

/** Fails when nobody listens, when the answer is an error, and when none comes in time. */
export async function askOn(path: string, question: unknown, timeoutMs = 20_000): Promise<unknown> {
  const socket = connect(path);
  socket.setTimeout(timeoutMs, () => socket.destroy(new Error("No answer came in time.")));
  socket.end(JSON.stringify(question));
  const reply = JSON.parse(await text(socket)) as { value: unknown } | { error: string };
  if ("error" in reply) throw new Error(reply.error);
  return reply.value;
}
