/*
 * Renders the HTML page around an artifact's frame, together with the content security policy that
 * it is sent with. The constructor hashes the viewer script once, and each `answer` puts that hash
 * into the policy while `#render` writes the same script into the page; the two must agree or the
 * browser will not run it. Titles and links are escaped for HTML, and the data for the script
 * travels as JSON in an element of its own. `notFoundPage` is the fixed page for when there is no
 * artifact to show.
 */
import { createHash } from "node:crypto";
import { artifactFileUrl } from "#shared/links/artifact-viewer.ts";
import { ARTIFACT_SANDBOX } from "#shared/transcript/web-artifacts/isolation.ts";
import type { ArtifactRevision, WebArtifact } from "../artifact-records.ts";
import type { HttpAnswer } from "./answers.ts";
import type { ViewerAssets } from "./viewer-assets.ts";

/**
 * What one rendering needs. The `Pick`s name the few fields of the records that reach the page, so
 * a caller need not have whole records.
 */
type Shown = {
  origin: string;
  artifact: Pick<WebArtifact, "slug" | "threadId">;
  revision: Pick<ArtifactRevision, "id" | "title" | "version" | "entryPath">;
  /** Within another page, which has its own way back to the thread. */
  embedded: boolean;
  /**
   * Handed to the page's script through its configuration; a write to the review is accepted only
   * with it.
   */
  reviewToken: string;
};

/** The page that frames an artifact and takes the person's feedback on it. Its own script is the only one that runs there. */
export class ViewerPage {
  readonly #assets: Pick<ViewerAssets, "script" | "style">;
  readonly #scriptHash: string;

  constructor(assets: Pick<ViewerAssets, "script" | "style">) {
    this.#assets = assets;
    // The hash is taken over the script's UTF-8 bytes, which are also what the page is sent in. It
    // has to cover exactly what stands between the script tags.
    this.#scriptHash = `'sha256-${createHash("sha256").update(assets.script).digest("base64")}'`;
  }

  answer(shown: Shown): HttpAnswer {
    const { artifact, origin } = shown;
    // Everything is forbidden first, and the lines after that open what the page needs. Styles are
    // allowed inline because the stylesheet is written into the page. The address for frames is
    // built without a revision or a file, so it names the artifact's files as a whole and not just
    // the revision on show.
    const policy = [
      "default-src 'none'",
      `script-src ${this.#scriptHash}`,
      "style-src 'unsafe-inline'",
      "img-src 'self' data:",
      "font-src 'self'",
      `frame-src ${origin}${artifactFileUrl(artifact.slug, "")}`,
      "connect-src 'self'",
      "base-uri 'none'",
      "form-action 'none'",
      "frame-ancestors 'self'",
    ].join("; ");
    return {
      status: 200,
      headers: {
        "content-type": "text/html; charset=utf-8",
        "cache-control": "no-store",
        "x-content-type-options": "nosniff",
        "content-security-policy": policy,
      },
      body: this.#render(shown),
    };
  }

  #render({ artifact, embedded, origin, revision, reviewToken }: Shown): string {
    const threadHref = `${origin}/index.html#/thread/${artifact.threadId}`;
    const config = { slug: artifact.slug, revision: revision.id, threadHref, reviewToken };
    const title = escapeArtifactHtml(revision.title);
    // Names the revision even when it is the current one. The frame thus stays on the version
    // shown in the header, and its page is served with the viewer's scripts.
    const source = escapeArtifactHtml(artifactFileUrl(artifact.slug, revision.entryPath, revision.id));
    const footer = `<footer class="foot">
<a class="link" href="${escapeArtifactHtml(threadHref)}" target="_blank">Back to thread</a>
<span class="quiet">Feedback refines the proposal. To have it built, say so in the thread.</span>
</footer>`;
    // Style and script go in unescaped, as escapes would change them. Put no space or line break
    // between the script tags and the script: even one added character changes the hash, and the
    // browser then refuses to run it. The title stands both as text and in an attribute, so it
    // relies on quotes being escaped too. The ids are what the script can find its elements by, so
    // rename them only together with it.
    return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="robots" content="noindex">
<title>${title} · Tarn</title>
<style>${this.#assets.style}</style>
</head>
<body>
<header class="bar">
<h1 class="cut">${title}</h1>
<span class="note quiet">v${revision.version}</span>
<a class="link cut" id="outside" target="_blank" rel="noreferrer" hidden></a>
<div class="tools" id="tools" role="group" aria-label="Review" hidden>
<button class="plain" id="feedback-tool" aria-pressed="false">Feedback <span id="progress"></span></button>
<button class="plain" id="history-tool" aria-pressed="false">History</button>
</div>
<button class="plain square" id="theme" aria-label="Toggle color theme">◐</button>
</header>
<p class="notice" id="earlier" hidden>You are reviewing an earlier version. Your answers stay attached to it. <a class="link" id="latest" href="">Open latest</a></p>
<main>
<iframe id="artifact" sandbox="${ARTIFACT_SANDBOX}" title="${title}" src="${source}"></iframe>
<button class="small floating" id="comment-on" hidden>Comment</button>
</main>
<aside id="panel" aria-label="Artifact review" hidden>
<header><span id="answered"></span><button class="plain small square" id="close" aria-label="Close review panel">×</button></header>
<div class="all" id="feedback">
<div id="fields"></div>
<h2>Comments</h2>
<ul id="comments"></ul>
<form id="comment-form">
<div class="quoted" id="quoted" hidden><blockquote id="quote"></blockquote><button class="plain small" type="button" id="unquote">Remove highlight</button></div>
<label>Section<input id="section" maxlength="200" placeholder="Which part of the proposal?"></label>
<label>Comment<textarea id="comment" rows="2" maxlength="8000" placeholder="What should change?" required></textarea></label>
<button class="small">Add comment</button>
</form>
<label>Additional feedback<textarea id="note" rows="3" maxlength="16000" placeholder="Anything else the agent should know…"></textarea></label>
</div>
<div class="all" id="history" hidden>
<ul id="versions"></ul>
<h2>Submitted feedback</h2>
<ul id="submissions"></ul>
</div>
<footer>
<div class="sent" id="sent" role="status" hidden><strong id="sent-title"></strong><p id="sent-text"></p><a class="link" id="sent-link" href="" target="_blank">View in thread</a> <button class="small" id="sent-action" hidden></button></div>
<span class="note quiet" id="saved" role="status"></span>
<button class="main" id="review">Review and send</button>
</footer>
</aside>
${embedded ? "" : footer}
<dialog id="sending" aria-labelledby="sending-title">
<h2 id="sending-title">Send feedback</h2>
<p>Review your answers and comments before adding them to the thread.</p>
<pre id="summary" tabindex="0"></pre>
<label class="check"><input type="checkbox" id="revise" checked> Ask the agent to revise this artifact</label>
<p class="note quiet">Unanswered questions remain unresolved.</p>
<p class="problem" id="refused" role="alert"></p>
<div class="actions"><button id="cancel">Cancel</button><button class="main" id="send">Send feedback</button></div>
</dialog>
<script type="application/json" id="artifact-config">${JSON.stringify(config).replaceAll("<", "\\u003c")}</script>
<script>${this.#assets.script}</script>
</body>
</html>
`;
  }
}

/** For an artifact that is not there, or not any more. */
export function notFoundPage(): HttpAnswer {
  // Takes nothing from the request, so the page is the same whether the artifact never existed or
  // was revoked, and there is nothing to escape.
  return {
    status: 404,
    headers: { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" },
    body: `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Artifact not found · Tarn</title>
<style>
:root { color-scheme: light dark; font: 14px/22px system-ui, sans-serif; }
body { display: grid; place-content: center; height: 100vh; margin: 0; text-align: center; }
h1 { margin: 0; font-size: 16px; }
p { margin: 4px 0 0; }
</style>
</head>
<body><main><h1>Artifact not found</h1><p>This link may have expired or been revoked.</p></main></body>
</html>
`,
  };
}

/**
 * Replaces all five characters in a single pass, so that the `&` of a new escape is not escaped
 * again: `<"` becomes `&lt;&quot;`. With both quotes covered, the result can stand in a quoted
 * attribute as well as in text. The lookup cannot miss, because the pattern matches just the keys
 * of the table; change the two together.
 */
function escapeArtifactHtml(text: string): string {
  const escapes: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;", "'": "&#39;" };
  return text.replaceAll(/[&<>"']/g, (character) => escapes[character]!);
}
