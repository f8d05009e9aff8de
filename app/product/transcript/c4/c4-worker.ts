import type { C4Ready, C4Reply, C4Request } from "./c4-diagram.ts";
import { renderC4Diagrams } from "./render-c4.ts";

// The first model of all takes seconds, whatever its size: what lays it out is only prepared then.
const prepared = renderC4Diagrams("specification { element e } model { a = e } views { view { include * } }")
  .catch(() => {})
  .then(() => postMessage({ isReady: true } satisfies C4Ready));

/** Lays out models apart from the page, which would stand still meanwhile. */
addEventListener("message", async ({ data: { source, partial } }: MessageEvent<C4Request>) => {
  await prepared;
  const reply = await renderC4Diagrams(source, { partial }).then(
    (views): C4Reply => ({ views }),
    (error: unknown): C4Reply => ({ error: error instanceof Error ? error.message : String(error) }),
  );
  postMessage(reply);
});
