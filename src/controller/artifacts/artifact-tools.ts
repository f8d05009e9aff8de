/*
 * Answers the calls with which agents create, publish, revise and read web artifacts. Publishing
 * gathers files from a workspace folder or from the call, adds media of the thread, validates the
 * whole and then stores a new artifact or a new revision. Steps that fail throw, and one wrapper
 * around each call turns the error into an answer with a status and a message, so the agent can
 * correct itself. The class keeps no state between calls; what lasts lies in the artifact store.
 */
import type { z } from "zod";
import type {
  createWebArtifactBodySchema,
  getWebArtifactBodySchema,
  publishWebArtifactBodySchema,
} from "#lib/mcp/tools/artifacts.ts";
import { ArtifactRefused } from "#lib/web-artifacts/artifact-refused.ts";
import type { ArtifactFile } from "#lib/web-artifacts/file-rules.ts";
import { canonicalArtifactContentType, validateArtifactFiles } from "#lib/web-artifacts/file-rules.ts";
import { normalizeArtifactDir, parseArtifactRevision, parseArtifactSlug } from "#lib/web-artifacts/references.ts";
import { artifactUrl } from "#shared/links/artifact-viewer.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { RunMedia } from "../storage/media/run-media.ts";
import { appendArtifactMedia } from "./artifact-media.ts";
import type { PulledFiles } from "./pull-files.ts";
import { namesOf, pullArtifactFilesFromWorkspace } from "./pull-files.ts";
import type { WebArtifacts } from "./web-artifacts.ts";

/**
 * The entry when the call names none. With `preserve_files` it isn't assumed.
 */
const ENTRY = "index.html";

/** The run that calls a tool. */
type Context = { runId: string; threadId: string };
/** The folder where an agent works, on this machine and as the agent names it. */
export type Workplace = { root: string; cwd: string };
type Options = {
  webArtifacts: WebArtifacts;
  /**
   * Pictures and recordings are only looked up and read here.
   */
  runMedia: Pick<RunMedia, "get" | "readBytes">;
  /**
   * Null when the thread has no folder; inline files can still be published then.
   */
  workplace(threadId: string): Workplace | null;
};

/**
 * `invalid` is for a call to be made differently, `not_found` for a reference without a target,
 * and `error` for the rest.
 */
type Refused = { status: "invalid" | "not_found" | "error"; message: string };
type Create = z.infer<typeof createWebArtifactBodySchema>;
type Publish = z.infer<typeof publishWebArtifactBodySchema>;
type Get = z.infer<typeof getWebArtifactBodySchema>;

/** Says why a call came to nothing, for the agent. */
class Declined extends Error {
  /**
   * The finished answer travels with the error through any depth of calls, and `answered` hands it
   * out unchanged.
   */
  readonly answer: Refused;

  constructor(status: Refused["status"], message: string) {
    super(message);
    this.answer = { status, message };
  }
}

const invalid = (message: string) => new Declined("invalid", message);

/** What agents do with artifacts: publish, revise and read them. Each call is answered, also one that is refused. */
export class WebArtifactTools {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /**
   * Takes inline files alone and always makes a new artifact, without looking at the workspace.
   */
  create(context: Context, { entry_path: entryPath, files, ...given }: Create): Promise<object> {
    return answered(async () => {
      const inline = files.map(inlineFile);
      // Checked before storing, so a refused call leaves no artifact behind.
      assertValid(inline, entryPath);
      const artifact = await this.#options.webArtifacts.create({ ...context, ...given, entryPath, files: inline });
      const { slug, title, visibility, fileCount, revision } = artifact;
      const viewUrl = artifactUrl(slug);
      const message = `Created web artifact "${title}" with ${fileCount} file(s). View it at: ${viewUrl} (visibility: ${visibility})`;
      return { status: "ok", slug, viewUrl, visibility, fileCount, revision, message };
    });
  }

  /**
   * The order matters: the combination of fields is checked before the disk is read, media come
   * after the files, and validation sees both together before anything is stored.
   */
  publish(context: Context, body: Publish): Promise<object> {
    return answered(async () => {
      const { dir, preserve_files: preserveFiles, slug } = body;
      // Keeping files means adding to a known revision, so it needs the slug and its base. A
      // folder is refused because it stands for the whole artifact and not for a change.
      if (preserveFiles && (!slug || !body.base_revision || dir !== undefined))
        throw invalid("preserve_files requires slug, base_revision and changed inline files; omit dir.");
      const workplace = this.#options.workplace(context.threadId);
      // Null means that no `dir` was given. It is settled here because both the reading and the
      // source below depend on it.
      const folder = dir === undefined ? null : artifactFolder(dir, workplace);
      const { found, others } = await this.#files(body, folder, workplace);
      // Reached when the call has neither `dir` nor files, as an empty folder throws earlier.
      // Media by themselves don't make an artifact.
      if (found.length === 0) throw invalid("No files to publish — provide `dir` (preferred) or `files`.");
      const files = body.media ? await this.#withMedia(context, found, body.media) : found;
      // With `preserve_files` the entry may be among the kept files, which aren't at hand here, so
      // none is passed to the check.
      assertValid(files, preserveFiles ? undefined : (body.entry_path ?? ENTRY));
      // Remembered so that a preview can open the page in the workspace. Without `dir` there is no
      // source.
      const source = folder === null ? undefined : { threadId: context.threadId, dir: folder };
      // The message is split off to be put together again below with the names of what was left
      // out.
      const { message, ...answer } = await (slug === undefined
        ? this.#publishNew(context, body, { files, source })
        : this.#revise(context, { ...body, slug }, { files, source }));
      const leftOut = `Left out, since artifacts hold no links and no files of these kinds: ${namesOf(others)}.`;
      // The agent learns here that a file such as `notes.md` isn't in the artifact, though the
      // call succeeded.
      return { ...answer, message: others.length > 0 ? `${message} ${leftOut}` : message };
    });
  }

  get({ slug: reference, revision: wanted, includeFiles, path, offset }: Get): Promise<object> {
    return answered(async () => {
      const { webArtifacts } = this.#options;
      const slug = parseArtifactSlug(reference);
      // A text that is no reference is told apart from a slug that no artifact has.
      if (slug === null) throw new Declined("not_found", `Not an artifact reference: ${reference}`);
      const artifact = webArtifacts.getBySlug(slug);
      if (!artifact) throw new Declined("not_found", `Artifact not found: ${slug}`);
      // Renamed because `status` in the answer tells how the call went.
      const { id, visibility, status: artifactStatus, createdAt } = artifact;
      // A revision named in the call goes before one in the link, and without either the current
      // one is read.
      const revision = webArtifacts.revision(id, wanted ?? parseArtifactRevision(reference) ?? artifact.revision);
      if (!revision) throw new Declined("not_found", "Artifact revision not found.");
      return {
        status: "ok",
        slug,
        title: revision.title,
        revision: revision.id,
        history: webArtifacts.history(id),
        feedback: revision.feedback,
        submissions: webArtifacts.submissions(id),
        visibility,
        artifactStatus,
        entryPath: revision.entryPath,
        viewUrl: artifactUrl(slug, revision.id),
        createdAt,
        fileCount: revision.files.length,
        ...(includeFiles && { files: await webArtifacts.readFiles(artifact, { revision: revision.id, path, offset }) }),
      };
    });
  }

  /** The folder's files, or those that came with the call when the folder has none. */
  async #files(
    { files = [] }: Publish,
    folder: string | null,
    workplace: Workplace | null,
  ): Promise<{ found: ArtifactFile[]; others: string[] }> {
    // Built first, since it serves both without a folder and in place of one that gave nothing.
    const inline = { found: files.map(inlineFile), others: [] };
    if (folder === null) return inline;
    const pulled = await pullArtifactFilesFromWorkspace(workplace?.root ?? null, folder);
    // Inline files don't replace a folder that was refused, for instance one with 51 files: the
    // agent would take the wrong content for published.
    if (pulled.status === "refused") throw invalid(pulled.message);
    // When the folder has files they win, and inline files are ignored, not merged.
    if (pulled.status === "ok" && pulled.files.length > 0) return { found: pulled.files, others: pulled.others };
    // Covers an absent folder, an empty one, a failed read and a thread without a workspace alike.
    if (inline.found.length > 0) return inline;
    throw nothingPulled(pulled, folder);
  }

  async #withMedia({ threadId }: Context, files: ArtifactFile[], media: NonNullable<Publish["media"]>) {
    try {
      return await appendArtifactMedia(this.#options.runMedia, threadId, files, media);
    } catch (error) {
      // Left as it is, the refusal would be answered with `error`; as `invalid` it tells the agent
      // to change the call. Other errors pass through.
      throw error instanceof ArtifactRefused ? invalid(error.message) : error;
    }
  }

  async #publishNew(context: Context, body: Publish, { files, source }: Published): Promise<Told> {
    // Asked for only here, since a revision may leave the title out.
    if (!body.title) throw invalid("title is required when creating a new artifact (no slug given)");
    const artifact = await this.#options.webArtifacts.create({
      ...context,
      title: body.title,
      visibility: body.visibility ?? "private",
      entryPath: body.entry_path ?? ENTRY,
      files,
      source,
      feedback: body.feedback,
      summary: body.change_summary,
    });
    // Title and visibility are reported as they were stored, not as they were asked for.
    const { slug, title, visibility, revision } = artifact;
    const viewUrl = artifactUrl(slug);
    return {
      status: "created",
      slug,
      viewUrl,
      visibility,
      fileCount: files.length,
      revision,
      publishedFiles: files.map(({ path }) => path),
      message: `Published web artifact "${title}" (${files.length} file(s)). View it at: ${viewUrl} (visibility: ${visibility}). To revise it later, edit the files and publish again with slug "${slug}" — the URL stays the same.`,
    };
  }

  async #revise({ runId }: Context, body: Publish & { slug: string }, { files, source }: Published): Promise<Told> {
    const { base_revision: baseRevision, preserve_files: preserveFiles } = body;
    // The base shows which revision the agent has read. If another was published since, the store
    // refuses, and neither change is lost unseen.
    if (!baseRevision) throw invalid("Read get_web_artifact and pass its revision as base_revision before updating.");
    // Fields that the call leaves out are passed on as undefined. The entry falls back to
    // `index.html` except with `preserve_files`.
    const artifact = await this.#options.webArtifacts.replace({
      slug: parseArtifactSlug(body.slug) ?? body.slug,
      runId,
      files,
      source,
      baseRevision,
      preserveFiles,
      feedback: body.feedback,
      summary: body.change_summary,
      title: body.title,
      visibility: body.visibility,
      entryPath: body.entry_path ?? (preserveFiles ? undefined : ENTRY),
    });
    // The store gives nothing back when no active artifact has the slug.
    if (!artifact) throw new Declined("not_found", `Artifact not found (or not active): ${body.slug}`);
    // Taken from the store, since with kept files the count is higher than that of the files sent.
    const { slug, title, visibility, fileCount, revision, publishedFiles } = artifact;
    const viewUrl = artifactUrl(slug);
    const message = `Updated web artifact "${title}" (${fileCount} file(s)) — same URL: ${viewUrl}`;
    return { status: "updated", slug, viewUrl, visibility, fileCount, revision, publishedFiles, message };
  }
}

/**
 * `message` is required because `publish` adds to it; the other fields go to the agent untouched.
 */
type Told = { message: string; [field: string]: unknown };
/**
 * Derived from what the store takes, so both stay in step.
 */
type Published = Pick<Parameters<WebArtifacts["create"]>[0], "files" | "source">;

/**
 * Every tool call runs inside this, so its promise resolves also when the work throws.
 */
async function answered(work: () => Promise<object>): Promise<object> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof Declined) return error.answer;
    // Refusals by the store end here too: a base revision that is out of date is answered with
    // `error` and the store's own sentence.
    return { status: "error", message: sentenceOf(error, "The artifact could not be stored.") };
  }
}

/**
 * Brings a file to the form that pulled files have. Its type is settled from the path together
 * with the type given, if any.
 */
function inlineFile({ path, content, content_type, encoding }: NonNullable<Publish["files"]>[number]): ArtifactFile {
  return { path, content, contentType: canonicalArtifactContentType(path, content_type), encoding };
}

function assertValid(files: readonly ArtifactFile[], entryPath: string | undefined): void {
  const reason = validateArtifactFiles(files, entryPath);
  if (reason) throw invalid(reason);
}

/**
 * Gives the folder in one form relative to the workspace: `plan` and `/workspace/.artifacts/plan/`
 * both become `.artifacts/plan`, while `../plan` is refused. The agent's own name for its folder
 * is needed to recognise the absolute form.
 */
function artifactFolder(dir: string, workplace: Workplace | null): string {
  const folder = normalizeArtifactDir(dir, workplace?.cwd);
  if (folder) return folder;
  throw invalid(
    `dir must point inside the workspace .artifacts/ directory, e.g. ".artifacts/my-artifact" (got ${dir})`,
  );
}

/** Why a folder gave no files. */
function nothingPulled(pulled: Exclude<PulledFiles, { status: "refused" }>, folder: string): Declined {
  // Covers each status that is left once `refused` is excluded; with a new one the compiler would
  // miss a return here.
  switch (pulled.status) {
    case "no_dir":
      return invalid(
        `Artifact directory not found in the sandbox workspace: ${folder}. Write the artifact's files under ${folder}/ first.`,
      );
    case "error":
      return new Declined("error", `Could not read artifact files from the sandbox: ${pulled.message}`);
    // The folder was read without trouble, but nothing in it can go into an artifact.
    case "ok":
      return invalid(`No publishable files found in ${folder} (web-asset extensions only).`);
    // No folder to read and no inline files to use instead.
    case "no_sandbox":
      return new Declined(
        "error",
        `No live sandbox holds this thread's workspace and no file contents were provided for ${folder}.`,
      );
  }
}
