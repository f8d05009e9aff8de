import type { C4Reply, C4Request } from "./c4-diagram.ts";
import { renderC4Diagrams } from "./render-c4.ts";

/** Lays out models apart from the page, which would stand still meanwhile. */
addEventListener("message", async ({ data: { source, partial } }: MessageEvent<C4Request>) => {
  const reply = await renderC4Diagrams(source, { partial }).then(
    (views): C4Reply => ({ views }),
    (error: unknown): C4Reply => ({ error: error instanceof Error ? error.message : String(error) }),
  );
  postMessage(reply);
});
