/*
 * Keeps published pages in two places: rows in the database say which revisions exist and which
 * one is current, and a file store holds the bytes. A publish stores its files first and writes
 * the rows in one transaction afterwards, so files without a row are leftovers, which are removed
 * at once or by `reconcile` at the next start. Revisions are added and not changed here; a restore
 * adds a new one that lists the files of an old one. Since storing files takes time, an update
 * looks at the artifact again inside its transaction, where a stale base revision is refused.
 * Reads start from the slug, which leads to the current revision and its list of files.
 */
import { randomUUID } from "node:crypto";
import type { LocalArtifactLibraryItem } from "#ipc/artifacts.ts";
import { ArtifactConflictError, ArtifactRefused } from "#lib/web-artifacts/artifact-refused.ts";
import type { DeliveredFile } from "#lib/web-artifacts/deliver-files.ts";
import { deliverArtifactFiles } from "#lib/web-artifacts/deliver-files.ts";
import { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import type { ArtifactFile } from "#lib/web-artifacts/file-rules.ts";
import { validateArtifactFiles } from "#lib/web-artifacts/file-rules.ts";
import type { ArtifactHistoryItem, ArtifactSubmissionItem } from "#lib/web-artifacts/review.ts";
import type { RevisionFile } from "#lib/web-artifacts/revision-files.ts";
import { mergeRevisionFiles, prepareArtifactRevision } from "#lib/web-artifacts/revision-files.ts";
import type { Database } from "../storage/database.ts";
import type { ArtifactFiles } from "../storage/media/artifact-files.ts";
import { runsServedBy } from "../storage/runs/succession.ts";
import type { ArtifactRevision, ArtifactSource, WebArtifact } from "./artifact-records.ts";
import { revisionSchema } from "./artifact-records.ts";

/** Holds the files of all artifacts. */
const ARTIFACTS = "web-artifacts";
const SUBMISSIONS_MAX = 30;
/**
 * Just the default of `list`; a caller may pass another limit.
 */
const LIBRARY_MAX = 500;

/**
 * `restore` and `list` also know "revoked". It is left out here, so by these types neither a new
 * artifact nor an update can set it.
 */
export type ArtifactVisibility = "private" | "public";

export type NewArtifact = {
  threadId: string;
  runId: string;
  title: string;
  visibility: ArtifactVisibility;
  entryPath: string;
  /** Checked by `validateArtifactFiles`. */
  files: readonly ArtifactFile[];
  /**
   * Left out, the first revision has no questions.
   */
  feedback?: ArtifactFeedbackManifest | undefined;
  source?: ArtifactSource | undefined;
  summary?: string | undefined;
};

/**
 * What is left out keeps the artifact's present value, apart from `source`, which is cleared, and
 * `summary`, which gets a fixed text.
 */
export type ArtifactUpdate = {
  slug: string;
  files: readonly ArtifactFile[];
  /** The run that publishes it. */
  runId?: string | undefined;
  /** The revision that the change was made from. */
  baseRevision?: string | undefined;
  /** Keeps the files of the base revision that are not among `files`. */
  preserveFiles?: boolean | undefined;
  /**
   * Left out, the questions of the current revision carry over, unless `runId` is given and there
   * are some: then the update is refused. `fields: []` removes them.
   */
  feedback?: ArtifactFeedbackManifest | undefined;
  summary?: string | undefined;
  title?: string | undefined;
  visibility?: ArtifactVisibility | undefined;
  entryPath?: string | undefined;
  /**
   * Must be passed at each update that should keep it.
   */
  source?: ArtifactSource | undefined;
};

/** With `path` only that file, and a text from its byte `offset` on. */
type FilesRequest = { revision?: string | undefined; path?: string | undefined; offset?: number | undefined };
/**
 * The time is handed over separately, so that the rows of the artifact and of its revision carry
 * the same one.
 */
type NewRevision = Omit<ArtifactRevision, "createdAt">;

/** The pages that agents publish: each has one link, and a revision for every time that it was published. */
export class WebArtifacts {
  readonly #database: Database;
  readonly #files: ArtifactFiles;

  constructor(database: Database, files: ArtifactFiles) {
    this.#database = database;
    this.#files = files;
  }

  /** Removes the files of revisions that the last controller was about to publish. Call it at the start. */
  async reconcile(): Promise<void> {
    // Read once, before the folders are walked. A publish under way has a folder and no row yet,
    // so its files would be taken for leftovers.
    const rows = this.#database.sqlite.prepare("SELECT id FROM web_artifact_revisions").all();
    const published = new Set(rows.map(({ id }) => id));
    for (const artifactId of await this.#files.folders(ARTIFACTS)) {
      const revisions = `${ARTIFACTS}/${artifactId}/revisions`;
      // The old files that a later revision still lists lie in the folder of the revision that
      // stored them. That one has its own row, so the folder stays.
      for (const id of await this.#files.folders(revisions))
        if (!published.has(id)) await this.#files.removeFolder(`${revisions}/${id}`);
    }
  }

  /** Publishes a new artifact. */
  async create({ files, feedback, source, summary, ...given }: NewArtifact): Promise<WebArtifact> {
    const { threadId, runId, title, visibility, entryPath } = given;
    const id = randomUUID();
    const slug = randomUUID();
    // Parsed before any file is stored: a manifest that does not fit throws here and leaves
    // nothing behind.
    const manifest = ArtifactFeedbackManifest.parse(feedback ?? { fields: [] });
    // Both rows are written in the one transaction that `#publish` opens, so there is no artifact
    // without its first revision.
    await this.#publish(id, entryPath, files, (revisionId, stored) => {
      const now = new Date().toISOString();
      this.#database.sqlite
        .prepare(
          `INSERT INTO web_artifacts (id, slug, thread_id, run_id, title, visibility, status, entry_path, revision_id,
             source_dir, source_thread_id, created_at) VALUES (?, ?, ?, ?, ?, ?, 'active', ?, ?, ?, ?, ?)`,
        )
        .run(
          id,
          slug,
          threadId,
          runId,
          title,
          visibility,
          entryPath,
          revisionId,
          source?.dir ?? null,
          source?.threadId ?? null,
          now,
        );
      this.#insertRevision(
        {
          id: revisionId,
          artifactId: id,
          version: 1,
          title,
          entryPath,
          files: stored,
          feedback: manifest,
          parentRevisionId: null,
          restoredFromId: null,
          runId,
          summary: summary ?? "Initial version",
          feedbackSubmissionId: null,
        },
        now,
      );
      // Anything but null tells `#publish` that the rows are written and the files must stay.
      return true;
    });
    // Read back from the database, so the answer has the same shape and defaults as any later
    // lookup, `fileCount` among them.
    return this.getBySlug(slug)!;
  }

  /** Publishes the next revision of an artifact; null when there is no active one of that slug. */
  async replace(update: ArtifactUpdate): Promise<(WebArtifact & { publishedFiles: string[] }) | null> {
    const { slug, files, baseRevision, preserveFiles = false } = update;
    // Files can be kept only from a known base, and that base has to be current still, which
    // `#update` checks. The given files are validated here before they are mixed with the kept
    // ones.
    if (preserveFiles) {
      if (!baseRevision) throw new ArtifactRefused("Preserving files requires base_revision.");
      const reason = validateArtifactFiles(files);
      if (reason) throw new ArtifactRefused(reason);
    }
    // Spares storing files for an artifact that is not there. It is no guarantee: the artifact can
    // change while the files are stored, so `#update` asks again.
    const found = this.getBySlug(slug);
    if (found?.status !== "active") return null;
    const entryPath = update.entryPath ?? found.entryPath;
    const published = await this.#publish(found.id, entryPath, files, (revisionId, stored) =>
      this.#update(update, { id: revisionId, entryPath, files: stored }),
    );
    // `published` is the list after merging. With `a.css` kept from the base and `index.html`
    // given, it names both. Null means that the artifact went away in between; `#publish` has then
    // removed the new files.
    return published && { ...this.getBySlug(slug)!, publishedFiles: published.map(({ path }) => path) };
  }

  /** Brings an earlier revision back as the newest one, and answers that one's id. */
  restore({ slug, revisionId, baseRevision }: { slug: string; revisionId: string; baseRevision: string }): string {
    // Needs no `#publish`, since no bytes are stored. The checks and the writes share one
    // transaction, so no other publish can slip in between.
    return this.#database.transaction(() => {
      const artifact = this.getBySlug(slug);
      if (artifact?.status !== "active" || artifact.visibility === "revoked")
        throw new ArtifactRefused("Artifact unavailable.");
      // The viewer must have seen the newest version. If it still holds version 2 while 3 is
      // current, it is refused, and version 3 is not replaced unseen.
      if (baseRevision !== artifact.revision)
        throw new ArtifactConflictError("A newer version was published. Refresh before restoring.");
      // Looked up under this artifact's id, so a revision of another artifact counts as not found.
      const wanted = this.revision(artifact.id, revisionId);
      const current = this.revision(artifact.id, artifact.revision);
      if (!wanted || !current) throw new ArtifactRefused("Artifact version not found.");
      // Title, entry path, files and questions come from the wanted revision. The number goes on
      // from the current one: restoring 1 while 3 is current gives 4, whose parent is 3. No
      // visibility or source is passed, so the first stays and the second is cleared.
      return this.#addRevision(artifact, {
        ...wanted,
        id: randomUUID(),
        version: current.version + 1,
        parentRevisionId: current.id,
        restoredFromId: wanted.id,
        runId: null,
        summary: `Restored version ${wanted.version}`,
        feedbackSubmissionId: null,
      });
    });
  }

  /** The artifact of that link, whoever may still see it. */
  getBySlug(slug: string): WebArtifact | null {
    // Archived and revoked artifacts are found too, so callers have to check `status` and
    // `visibility`. The left join keeps an artifact whose revision row is missing, with a count of
    // 0 files.
    const row = this.#database.sqlite
      .prepare(
        `SELECT web_artifacts.id, slug, thread_id AS threadId, web_artifacts.run_id AS runId, web_artifacts.title, visibility,
           status, web_artifacts.entry_path AS entryPath, revision_id AS revision, source_dir AS dir,
           ifnull(source_thread_id, thread_id) AS sourceThreadId, web_artifacts.created_at AS createdAt,
           revised_at AS revisedAt, ifnull(json_array_length(files_json), 0) AS fileCount
         FROM web_artifacts LEFT JOIN web_artifact_revisions ON web_artifact_revisions.id = revision_id WHERE slug = ?`,
      )
      .get(slug) as (Omit<WebArtifact, "source"> & { dir: string | null; sourceThreadId: string }) | undefined;
    if (!row) return null;
    const { dir, sourceThreadId, ...artifact } = row;
    // The directory decides whether there is a source. The thread alone does not, because the
    // query fills it in from the artifact's own thread.
    return { ...artifact, source: dir === null ? null : { threadId: sourceThreadId, dir } };
  }

  /** A revision of this artifact, or null. */
  revision(artifactId: string, revisionId: string): ArtifactRevision | null {
    // Both ids must match, so that a revision cannot be read through another artifact.
    const row = this.#database.sqlite
      .prepare(
        `SELECT id, artifact_id AS artifactId, version, title, entry_path AS entryPath, files_json AS files,
           feedback_json AS feedback, parent_revision_id AS parentRevisionId, restored_from_id AS restoredFromId,
           run_id AS runId, summary, created_at AS createdAt, feedback_submission_id AS feedbackSubmissionId
         FROM web_artifact_revisions WHERE id = ? AND artifact_id = ?`,
      )
      .get(revisionId, artifactId) as { files: string; feedback: string } | undefined;
    if (!row) return null;
    // Files and questions are stored as JSON text. They are parsed and then checked by the schema,
    // so a row that does not fit throws rather than being passed on.
    return revisionSchema.parse({ ...row, files: JSON.parse(row.files), feedback: JSON.parse(row.feedback) });
  }

  /** All revisions, the newest first. */
  history(artifactId: string): ArtifactHistoryItem[] {
    return this.#database.sqlite
      .prepare(
        `SELECT id, version, title, summary, created_at, parent_revision_id, restored_from_id, feedback_submission_id,
           run_id, NULL AS author
         FROM web_artifact_revisions WHERE artifact_id = ? ORDER BY version DESC`,
      )
      .all(artifactId) as ArtifactHistoryItem[];
  }

  /** The latest feedback on the artifact, the newest first. */
  submissions(artifactId: string): ArtifactSubmissionItem[] {
    // Feedback of the same moment is ordered by `rowid`, the later insert first.
    return this.#database.sqlite
      .prepare(
        `SELECT id, revision_id, summary, intent, created_at FROM web_artifact_feedback WHERE artifact_id = ?
         ORDER BY created_at DESC, rowid DESC LIMIT ${SUBMISSIONS_MAX}`,
      )
      .all(artifactId) as ArtifactSubmissionItem[];
  }

  /** The artifacts of this device that can be seen, the newest first. */
  list({ limit = LIBRARY_MAX } = {}): LocalArtifactLibraryItem[] {
    // The order goes by creation, so a new revision does not move an artifact up; the id settles
    // ties. The inner join leaves out an artifact whose thread has no row.
    const rows = this.#database.sqlite
      .prepare(
        `SELECT web_artifacts.id, web_artifacts.title, slug, visibility, web_artifacts.created_at AS createdAt,
           revised_at AS revisedAt, ifnull(json_array_length(files_json), 0) AS fileCount, threads.id AS threadId,
           threads.title AS threadTitle
         FROM web_artifacts JOIN threads ON threads.id = thread_id
         LEFT JOIN web_artifact_revisions ON web_artifact_revisions.id = revision_id
         WHERE web_artifacts.status = 'active' AND visibility <> 'revoked'
         ORDER BY web_artifacts.created_at DESC, web_artifacts.id DESC LIMIT ?`,
      )
      .all(limit) as (Omit<LocalArtifactLibraryItem, "thread"> & { threadId: string; threadTitle: string | null })[];
    return rows.map(({ threadId, threadTitle, ...item }) => ({
      ...item,
      thread: { id: threadId, title: threadTitle },
    }));
  }

  /** The files of a revision for an agent, the current one's unless another is named. */
  async readFiles(
    artifact: Pick<WebArtifact, "id" | "revision">,
    { revision = artifact.revision, path, offset }: FilesRequest = {},
  ): Promise<DeliveredFile[]> {
    // An unknown revision gives an empty list, not an error.
    const files = this.revision(artifact.id, revision)?.files ?? [];
    const wanted = files.filter((file) => path === undefined || file.path === path);
    // A file that cannot be read is handed on as null, so one failure does not end the whole read.
    // The offset counts for a single named file; without `path` it is ignored, as one offset makes
    // no sense across several files.
    return deliverArtifactFiles(
      wanted.toSorted((one, other) => (one.path < other.path ? -1 : 1)),
      (key) => this.readBytes(key).catch(() => null),
      path === undefined ? 0 : offset,
    );
  }

  /**
   * Errors of the file store pass through here; `readFiles` turns them into null for itself.
   */
  readBytes(storageKey: string): Promise<Buffer | null> {
    return this.#files.read(storageKey);
  }

  /**
   * Stores the files of a new revision, then writes its rows. Whoever is stopped in between leaves the artifact as it was.
   * What no revision lists in the end is removed, so that a full disk does not become fuller with every try.
   */
  async #publish<Written>(
    artifactId: string,
    entryPath: string,
    files: readonly ArtifactFile[],
    write: (revisionId: string, stored: RevisionFile[]) => Written | null,
  ): Promise<Written | null> {
    // Made up front, because the storage keys and the folder to remove depend on it before any row
    // exists.
    const revisionId = randomUUID();
    const prefix = `${ARTIFACTS}/${artifactId}`;
    // Stays null when storing fails, when `write` throws and when it answers null. In these cases
    // the folder is removed below.
    let written: Written | null = null;
    try {
      const stored: RevisionFile[] = [];
      // One at a time: all bytes of an artifact can be 250 MB.
      for (const file of files) {
        // The same revision id is passed for each file, so they all belong to one revision though
        // they are prepared one by one.
        const [prepared] = prepareArtifactRevision(prefix, entryPath, [file], revisionId);
        const { body, ...listed } = prepared!;
        await this.#files.put(listed.storageKey, body);
        stored.push(listed);
      }
      // Comes after the last file is stored, so a revision that can be seen has its files. `write`
      // is synchronous: nothing is awaited while the transaction is open.
      written = this.#database.transaction(() => write(revisionId, stored));
      return written;
    } finally {
      if (written === null) await this.#files.removeFolder(`${prefix}/revisions/${revisionId}`);
    }
  }

  /** The rows of an update, in its transaction. Answers the revision's files, or null when the artifact is gone. */
  #update(
    { slug, runId, baseRevision, preserveFiles = false, ...given }: ArtifactUpdate,
    { id, entryPath, files: replacements }: Pick<NewRevision, "id" | "entryPath" | "files">,
  ): RevisionFile[] | null {
    // The artifact as it is now, not as `replace` saw it before the files were stored.
    const artifact = this.getBySlug(slug);
    if (artifact?.status !== "active") return null;
    // Of two updates made from revision A, the first makes B current; the second still names A and
    // is refused. Without a base revision there is no such check, and the update goes on top of
    // whatever is current.
    if (baseRevision && baseRevision !== artifact.revision)
      throw new ArtifactConflictError("The artifact changed. Read the latest version before publishing.");
    const prior = this.revision(artifact.id, artifact.revision);
    // Has to happen in here: the files to keep are those of the revision that is current at the
    // time of writing.
    const files = mergeRevisionFiles({ preserveFiles, prior: prior?.files ?? null, replacements, entryPath });
    // A run has to decide about existing questions, because their proposed values may no longer
    // fit the page it changed. `fields: []` is an object and so counts as given. An update without
    // a run passes and inherits them.
    if (runId && prior?.feedback.fields.length && !given.feedback)
      throw new ArtifactRefused(
        "This artifact has feedback controls. Pass its complete feedback manifest with the updated proposed values, or explicitly pass fields: [] to remove the controls. Read get_web_artifact first.",
      );
    // `given` also carries visibility and source. A source that was left out arrives as undefined
    // and clears the artifact's one.
    this.#addRevision(
      artifact,
      {
        id,
        artifactId: artifact.id,
        version: (prior?.version ?? 0) + 1,
        title: given.title ?? artifact.title,
        entryPath,
        files,
        feedback: ArtifactFeedbackManifest.parse(given.feedback ?? prior?.feedback ?? { fields: [] }),
        parentRevisionId: artifact.revision,
        restoredFromId: null,
        runId: runId ?? null,
        summary: given.summary ?? "Updated artifact",
        feedbackSubmissionId: runId ? this.#submissionOf(runId, artifact.id) : null,
      },
      given,
    );
    return files;
  }

  /** The feedback that the run answers, though another one may have been started for it. */
  #submissionOf(runId: string, artifactId: string): string | null {
    const { sqlite } = this.#database;
    // The ids are bound as one JSON array, so a single placeholder serves any number of runs. If
    // several feedbacks match, `get` takes the first row, which is the newest.
    const row = sqlite
      .prepare(
        `SELECT id FROM web_artifact_feedback
         WHERE run_id IN (SELECT value FROM json_each(?)) AND artifact_id = ? ORDER BY created_at DESC`,
      )
      .get(JSON.stringify(runsServedBy(sqlite, runId)), artifactId);
    return (row?.["id"] as string | undefined) ?? null;
  }

  /** Makes a revision the artifact's current one, and answers its id. Without a source the artifact has none from now on. */
  #addRevision(
    artifact: WebArtifact,
    revision: NewRevision,
    { visibility, source }: Pick<ArtifactUpdate, "visibility" | "source"> = {},
  ): string {
    // Opens no transaction itself: both callers have one open, so the new row and the pointer to
    // it appear together.
    const now = new Date().toISOString();
    this.#insertRevision(revision, now);
    // Title and entry path are copied from the revision, so the artifact's row agrees with its
    // current revision, also after a restore.
    this.#database.sqlite
      .prepare(
        `UPDATE web_artifacts SET title = ?, visibility = ?, entry_path = ?, source_dir = ?, source_thread_id = ?,
           revised_at = ?, revision_id = ? WHERE id = ?`,
      )
      .run(
        revision.title,
        visibility ?? artifact.visibility,
        revision.entryPath,
        source?.dir ?? null,
        source?.threadId ?? null,
        now,
        revision.id,
        artifact.id,
      );
    return revision.id;
  }

  /**
   * Used for the first revision as well as for later ones. The caller gives the time, which it
   * also writes to the artifact's row as `created_at` or `revised_at`.
   */
  #insertRevision(revision: NewRevision, createdAt: string): void {
    this.#database.sqlite
      .prepare(
        `INSERT INTO web_artifact_revisions (id, artifact_id, version, title, entry_path, files_json, feedback_json,
           parent_revision_id, restored_from_id, run_id, summary, created_at, feedback_submission_id)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        revision.id,
        revision.artifactId,
        revision.version,
        revision.title,
        revision.entryPath,
        JSON.stringify(revision.files),
        JSON.stringify(revision.feedback),
        revision.parentRevisionId,
        revision.restoredFromId,
        revision.runId,
        revision.summary,
        createdAt,
        revision.feedbackSubmissionId,
      );
  }
}
