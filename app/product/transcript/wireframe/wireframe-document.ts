import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { FRAME_RUNTIME_PATH } from "#shared/transcript/frame-runtime.ts";
import { LIVE_ROOT_ID } from "./frame-messages.ts";

const runtime = (file: string) => `${LOCAL_APP_ORIGIN}${FRAME_RUNTIME_PATH}${file}`;

/** What a wireframe of each version relies on: a later version stands beside the earlier ones. */
const WIREFRAME_RUNTIMES: Record<number, string> = {
  1: [
    `<link rel="stylesheet" href="${runtime("wireframe-1.css")}">`,
    // After the markup, which it then finds whole.
    `<script defer src="${runtime("wireframe-1.js")}"></script>`,
  ].join(""),
};

const known = (version: number | undefined): version is number =>
  version !== undefined && Object.hasOwn(WIREFRAME_RUNTIMES, version);

function versionOf(markup: string, asked: number | undefined): number {
  if (known(asked)) return asked;
  const written = Number(/data-tw-version\s*=\s*["']?(\d+)/i.exec(markup)?.[1]);
  return known(written) ? written : 1;
}

type Options = {
  runtimeVersion?: number | undefined;
  /** The frame is told of more markup as it comes. */
  liveUpdates?: boolean | undefined;
};

/** The page that shows the markup of a wireframe. */
export function buildWireframeDocument(markup: string, { runtimeVersion, liveUpdates }: Options = {}): string {
  const version = versionOf(markup, runtimeVersion);
  const head = WIREFRAME_RUNTIMES[version];
  if (!head) throw new Error(`Missing twireframe runtime v${version}`);
  const mark = `data-tw-version="${version}"`;
  // A tag that is half written would take in what follows, as an element that no update can replace.
  const content = liveUpdates ? `<div id="${LIVE_ROOT_ID}" ${mark}>${markup.replace(/<[^>]*$/, "")}</div>` : markup;
  return [
    `<!doctype html><html ${mark}><head><meta charset="utf-8">`,
    `<meta name="viewport" content="width=device-width, initial-scale=1">${head}</head>`,
    `<body ${mark}>${content}</body></html>`,
  ].join("");
}
