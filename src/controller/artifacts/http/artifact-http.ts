/*
 * Routes a request by its path to media, the review, the controller's other pages, the viewer page
 * or a file of an artifact, and turns every refusal of its own into an answer with a status.
 * Viewer and file requests take the same steps: decode the slug, find an artifact that may be
 * shown, then settle the revision. The viewer page is given a token derived from the slug and a
 * key held in memory, and a write to the review has to bring that token back. Review code signals
 * refusals by throwing `ArtifactReviewError`, which `#review` turns into JSON.
 */
import { isUtf8 } from "node:buffer";
import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import type { z } from "zod";
import { answerByteRange } from "#ipc/byte-range.ts";
import { artifactContentSecurityPolicy } from "#lib/web-artifacts/file-policy.ts";
import { canonicalArtifactContentType } from "#lib/web-artifacts/file-rules.ts";
import { uuidSchema } from "#shared/ids.ts";
import { artifactFileUrl } from "#shared/links/artifact-viewer.ts";
import { foldedName } from "#shared/workspace/folded-name.ts";
import { decodedParts } from "../../base/decoded-path.ts";
import type { RunMedia } from "../../storage/media/run-media.ts";
import { serveMedia } from "../../storage/media/serve-media.ts";
import type { ArtifactPages } from "../../workspace/files/artifact-pages.ts";
import type { ArtifactRevision, WebArtifact } from "../artifact-records.ts";
import type { ArtifactFeedback } from "../review/artifact-feedback.ts";
import { artifactDraftBody, artifactRestoreBody, artifactSubmitBody } from "../review/requests.ts";
import { ArtifactReviewError } from "../review/review-error.ts";
import type { WebArtifacts } from "../web-artifacts.ts";
import type { HttpAnswer } from "./answers.ts";
import { jsonAnswer, jsonError, textAnswer } from "./answers.ts";
import { withArtifactRuntime } from "./artifact-runtime.ts";
import type { ArtifactHttpRequest } from "./request.ts";
import type { ViewerAssets } from "./viewer-assets.ts";
import { notFoundPage, ViewerPage } from "./viewer-page.ts";

const MEDIA = /^\/api\/artifacts\/[^/]+$/;
/**
 * `/api/artifact-review/x/draft` gives `x` and `draft`; without an action the second group is
 * undefined, which marks a read.
 */
const REVIEW = /^\/api\/artifact-review\/([^/]+)(?:\/(draft|submit|restore))?$/;
/**
 * The second group tells viewer from file: it is undefined for `/a/x` and `/a/x/`, but an empty
 * string for `/a/x/files/`. `/a/x/files` without the last slash does not match at all.
 */
const ARTIFACT = /^\/a\/([^/]+)(?:\/|\/files\/(.*))?$/s;
const REVISION = "__revision__";
const UNKNOWN_TYPE = "application/octet-stream";

type Options = {
  webArtifacts: WebArtifacts;
  runMedia: Pick<RunMedia, "get" | "readBytes">;
  pages: ArtifactPages;
  feedback: ArtifactFeedback;
  /** Names the person. */
  viewerId: string;
  assets: ViewerAssets;
};

/** Answers what windows ask of the artifacts: the viewer page, the files of revisions, media, and the review. */
export class ArtifactHttp {
  readonly #options: Options;
  readonly #viewerPage: ViewerPage;
  /** A viewer that was opened before the controller started again has to be loaded anew before it can write. */
  readonly #reviewKey = randomBytes(32);

  constructor(options: Options) {
    this.#options = options;
    this.#viewerPage = new ViewerPage(options.assets);
  }

  async serve(request: ArtifactHttpRequest): Promise<HttpAnswer> {
    const { method = "GET", path } = request;
    // Media and review come before the check for POST below, since the review takes writes and
    // both answer for themselves.
    if (MEDIA.test(path)) return serveMedia(this.#options.runMedia, request);
    const [, reviewed, action] = REVIEW.exec(path) ?? [];
    if (reviewed) return this.#review(request, reviewed, action);
    // These pages may take the request or pass it on by giving nothing. They are asked before POST
    // is refused, so they see writes as well.
    const page = await this.#options.pages.serve(request);
    if (page) return page;
    if (method === "POST") return textAnswer(405, "Method not allowed");

    const [, named, rest] = ARTIFACT.exec(path) ?? [];
    if (!named) return textAnswer(404, "Not found");
    const [slug] = decodedParts(named) ?? [];
    if (!slug) return textAnswer(400, "slug required");
    // Compare with undefined, not for truth: an empty `rest` is a file request without a path and
    // has to get its 400 from `#file`.
    return rest === undefined ? this.#viewer(request, slug) : this.#file(request, slug, rest);
  }

  /** Only a viewer page that this service made can write a review of its artifact. */
  reviewToken(slug: string): string {
    // The slug is part of what is signed, so a token for one artifact does not fit another. The 32
    // bytes of the digest become 43 characters that can stand in a URL.
    return createHmac("sha256", this.#reviewKey).update(`artifact-review:${slug}`).digest("base64url");
  }

  #viewer({ origin, search }: ArtifactHttpRequest, slug: string): HttpAnswer {
    const artifact = this.#available(slug);
    if (!artifact) return notFoundPage();
    const query = new URLSearchParams(search);
    const revision = this.#revision(artifact, query.get("revision"));
    // `#revision` gives either a revision or a finished answer, and `status` tells them apart.
    // This holds only as long as revisions have no field of that name.
    if ("status" in revision) return revision;
    return this.#viewerPage.answer({
      origin,
      artifact,
      revision,
      embedded: query.get("embed") === "1",
      reviewToken: this.reviewToken(slug),
    });
  }

  async #file({ origin, range }: ArtifactHttpRequest, slug: string, rest: string): Promise<HttpAnswer> {
    const artifact = this.#available(slug);
    if (!artifact) return textAnswer(404, "Artifact not found");
    const parts = decodedParts(rest);
    if (!parts) return textAnswer(400, "slug and file path required");
    // For `__revision__/R/index.html` the splice takes off the first two parts, leaving `R` as the
    // name and `index.html` as the path. If nothing follows the marker, the name is empty and is
    // refused as invalid. Null means that no revision was asked for, and so the current one is
    // served.
    const named = parts[0] === REVISION ? (parts.splice(0, 2)[1] ?? "") : null;
    const revision = this.#revision(artifact, named);
    if ("status" in revision) return revision;
    const path = parts.join("/");
    // As on the Mac's disk, where the agent saw its page work. No two files of a revision have names so much alike.
    const file = revision.files.find((listed) => foldedName(listed.path) === foldedName(path));
    if (!file) return textAnswer(404, "File not found");
    // A failed read is treated like a file that is missing from storage, so the request ends in a
    // 404 instead of an exception.
    const stored = await this.#options.webArtifacts.readBytes(file.storageKey).catch(() => null);
    if (!stored) return textAnswer(404, "File not found in storage");

    // Goes by the path as it was asked for, together with the type on record. The fallback keeps
    // the header from being empty, and `withRange` relies on it being there.
    const type = canonicalArtifactContentType(path, file.contentType) || UNKNOWN_TYPE;
    const { bridge, diagrams } = this.#options.assets;
    // The viewer frames pages under their revision, so only those get the scripts. A page asked
    // for without a revision stays as it was stored, and so does every page when the bridge could
    // not be read and is empty.
    const isShown = named !== null && type.startsWith("text/html") && bridge;
    const headers = {
      // A page in another encoding says so itself.
      "content-type": type.startsWith("text/") && isUtf8(stored) ? `${type}; charset=utf-8` : type,
      "cache-control": "no-store",
      // A page under a revision reaches the files of that revision only.
      "content-security-policy": artifactContentSecurityPolicy(origin + artifactFileUrl(slug, "", named ?? undefined)),
      "referrer-policy": "no-referrer",
      "x-content-type-options": "nosniff",
      // The page runs in no origin, so that its own files are another's to it.
      "access-control-allow-origin": "*",
      "cross-origin-resource-policy": "cross-origin",
    };
    // The scripts go in before the length is taken, so that `content-length` fits the longer page.
    return withRange(isShown ? withArtifactRuntime(stored, [bridge, diagrams]) : stored, headers, range);
  }

  #review(request: ArtifactHttpRequest, named: string, action: string | undefined): HttpAnswer {
    const [slug] = decodedParts(named) ?? [];
    if (!slug) return jsonError(400, "Artifact required.");
    // A POST must name an action and a read must not, so both a GET of `draft` and a POST without
    // an action are refused.
    if ((request.method === "POST") !== (action !== undefined)) return jsonError(405, "Method not allowed");
    try {
      // The result goes straight into JSON within this `try`. The feedback methods therefore have
      // to return plain values: a promise would be written as `{}`, and its failure would not be
      // caught here.
      return jsonAnswer(200, action ? this.#write(request, slug, action) : this.#read(request, slug));
    } catch (error) {
      if (error instanceof ArtifactReviewError) return jsonError(error.status, error.message);
      return jsonError(500, "Could not save feedback.");
    }
  }

  #read(request: ArtifactHttpRequest, slug: string) {
    const revision = new URLSearchParams(request.search).get("revision");
    return this.#options.feedback.review(slug, revision, this.#viewerOf(request));
  }

  #write(request: ArtifactHttpRequest, slug: string, action: string) {
    // Comes before the body is parsed, so a caller without the right token gets 403 whatever it
    // sent.
    if (!this.#isFromViewer(request, slug))
      throw new ArtifactReviewError(403, "Submit feedback from the artifact viewer.");
    const { feedback } = this.#options;
    const body = parsedBody(request);
    if (action === "draft") return feedback.saveDraft(slug, checked(artifactDraftBody, body));
    if (action === "restore") return feedback.restore(slug, checked(artifactRestoreBody, body));
    // `submit` is what remains, since the pattern in `REVIEW` lets through three actions only. An
    // action added there needs its own branch above, or it ends up here.
    return feedback.submit(slug, checked(artifactSubmitBody, body), this.#viewerOf(request));
  }

  #viewerOf({ viewerName = "" }: ArtifactHttpRequest) {
    // A name that is missing or blank becomes `You`, and ` Ada ` becomes `Ada`.
    return { id: this.#options.viewerId, name: viewerName.trim() || "You" };
  }

  #isFromViewer({ origin, requestOrigin, reviewToken }: ArtifactHttpRequest, slug: string): boolean {
    // An absent origin and the text `null` pass here too, so for them the token alone decides.
    const isOwnPage = !requestOrigin || requestOrigin === "null" || requestOrigin === origin;
    const sent = Buffer.from(reviewToken ?? "");
    const expected = Buffer.from(this.reviewToken(slug));
    // `timingSafeEqual` throws on buffers of different lengths, so the lengths are compared first.
    // A missing token becomes an empty buffer and fails there.
    return isOwnPage && sent.length === expected.length && timingSafeEqual(sent, expected);
  }

  #available(slug: string): WebArtifact | null {
    const artifact = this.#options.webArtifacts.getBySlug(slug);
    // An unknown slug, an inactive artifact and a revoked one all give null, so the caller cannot
    // answer them differently.
    return artifact?.status === "active" && artifact.visibility !== "revoked" ? artifact : null;
  }

  /** The named revision, or the current one. */
  #revision(artifact: WebArtifact, named: string | null): ArtifactRevision | HttpAnswer {
    // Only null falls back to the current revision. An empty name, as in `?revision=`, stays empty
    // and fails the check below with a 400.
    const id = named ?? artifact.revision;
    if (!uuidSchema.safeParse(id).success) return textAnswer(400, "Invalid artifact revision");
    return this.#options.webArtifacts.revision(artifact.id, id) ?? textAnswer(404, "Artifact version not found");
  }
}

function parsedBody({ body = "" }: ArtifactHttpRequest): unknown {
  try {
    // A missing body is read as an empty string, which is not JSON, and so gets the same 400 as a
    // broken one.
    return JSON.parse(body);
  } catch {
    throw new ArtifactReviewError(400, "invalid JSON body");
  }
}

function checked<Body>(schema: z.ZodType<Body>, body: unknown): Body {
  const { data, success } = schema.safeParse(body);
  if (!success) throw new ArtifactReviewError(400, "invalid request body");
  // What the schema returns is passed on, not the body as it was sent.
  return data;
}

/** Films are sent in the parts that a player asks for, everything else whole. */
function withRange(bytes: Buffer, headers: Record<string, string>, range: string | undefined): HttpAnswer {
  if (!headers["content-type"]!.startsWith("video/"))
    return { status: 200, headers: { ...headers, "content-length": String(bytes.length) }, body: bytes };
  const { status, headers: ranged, part } = answerByteRange(range, bytes.length);
  // The end of a part is its last byte, while `subarray` stops before its end, hence the 1:
  // `bytes=2-4` gives `subarray(2, 5)`, three bytes. Without a part the body is empty, and the
  // status tells why.
  return { status, headers: { ...headers, ...ranged }, body: part ? bytes.subarray(part.start, part.end + 1) : "" };
}
