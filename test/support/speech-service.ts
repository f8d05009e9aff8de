import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { buffer } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import { PCM_FORMAT } from "#lib/capture/narration/wav.ts";

export type ServiceRequest = { path: string; key: string | undefined; body: string };
/** What the service does with a request, or nothing for what it usually does. */
type Answer = { status?: number; body?: string | Buffer } | "hang up" | undefined;

/** How long each character of a text is spoken, between two rests. */
export const CHARACTER_MS = 50;
export const REST_MS = 200;

/** A speech and music service for the running test, which hums what it is to say. */
export async function speechService(answer: (request: ServiceRequest) => Answer | Promise<Answer> = () => undefined) {
  const requests: ServiceRequest[] = [];
  const server = createServer(async (message, response) => {
    const body = (await buffer(message)).toString("latin1");
    const request = { path: message.url!, key: message.headers["xi-api-key"] as string | undefined, body };
    requests.push(request);
    const given = await answer(request);
    if (given === "hang up") return void message.socket.destroy();
    response.writeHead(given?.status ?? 200).end(given?.body ?? usual(request));
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    /** The texts that were to be spoken, and the models. */
    spoken: () =>
      requests
        .filter(({ path }) => path.includes("text-to-speech"))
        .map(({ body }) => JSON.parse(body) as { text: string; model_id: string })
        .map(({ text, model_id: model }) => `${model}: ${text}`),
  };
}

function usual({ path, body }: ServiceRequest): string {
  return path.includes("text-to-speech") ? hummed(JSON.parse(body).text) : "MP3";
}

function hummed(text: string): string {
  const samplesIn = (ms: number) => (PCM_FORMAT.sampleRate * ms) / 1_000;
  const pcm = Buffer.alloc(2 * samplesIn(2 * REST_MS + text.length * CHARACTER_MS));
  for (let at = samplesIn(REST_MS); at < pcm.length / 2 - samplesIn(REST_MS); at++)
    pcm.writeInt16LE(Math.round(8_000 * Math.cos((at - samplesIn(REST_MS)) / 20)), at * 2);
  const times = [...text].map((_, index) => (REST_MS + index * CHARACTER_MS) / 1_000);
  return JSON.stringify({
    audio_base64: pcm.toString("base64"),
    alignment: {
      characters: [...text],
      character_start_times_seconds: times,
      character_end_times_seconds: times.map((time) => time + CHARACTER_MS / 1_000),
    },
  });
}
