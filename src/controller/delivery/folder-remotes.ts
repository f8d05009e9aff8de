import type { FolderPull, FolderSync } from "#ipc/projects.ts";
import { folderSyncSchema } from "#ipc/projects.ts";
import { cutText } from "#shared/cut-text.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { inTime } from "#shared/waiting.ts";
import type { Controller } from "../facade/controller.ts";
import { Settings } from "../storage/settings.ts";
import type { FolderLayout, RepoEntry } from "../workspace/records.ts";
import type { Pulling } from "./folder-sync.ts";
import { fetchRepo, pullRepo, readFolderSync } from "./folder-sync.ts";
import type { GitWriter } from "./git-writer.ts";
import { RemotePrograms } from "./remote-programs.ts";
import { scratchFolder } from "./scratch-checkout.ts";

const FOLDER_FETCH_INTERVAL_MS = 60_000;
const FOLDER_READ_SHARE_MS = 1_000;
const FOLDER_PULL_FETCH_REUSE_MS = 5_000;
const FOLDER_FETCH_TIMEOUT_MS = 20_000;
/** The longest that a thread's first copy waits for new commits. */
const FOLDER_START_FETCH_MS = 10_000;
const MAX_FETCH_ERROR = folderSyncSchema.shape.fetchError.unwrap().maxLength!;

/** None means the branch that is checked out. */
type BaseBranch = string | null | undefined;
type Branch = { projectId: string; baseBranch?: BaseBranch };

/** Answers with what went wrong, or null. */
type Fetch = { at: number; failure: Promise<string | null> };
type Read = { at: number; repos: Promise<FolderSync["repos"]> };

type FolderRemotesOptions = {
  controller: Pick<Controller, "database" | "projects" | "projectFolderOperation" | "projectLayout">;
  git: GitWriter;
  /** The project's folder has new commits. */
  pulled(projectId: string): void;
};

/** Keeps the projects' folders in touch with their remotes. Whoever asks at about the same time shares one answer. */
export class FolderRemotes {
  readonly #options: FolderRemotesOptions;
  readonly #programs: RemotePrograms;
  readonly #quit = new AbortController();
  /** By project and branch: each branch follows a remote of its own. */
  readonly #fetches = new Map<string, Fetch>();
  readonly #fetching = new KeyedQueue();
  readonly #reads = new Map<string, Read>();

  constructor(options: FolderRemotesOptions) {
    this.#options = options;
    this.#programs = new RemotePrograms(new Settings(options.controller.database));
  }

  /** Fetches new commits before they are copied, unless that takes too long. Never fails: offline, the copy does without. */
  async beforeCopy({ projectId, baseBranch }: Branch): Promise<void> {
    if (this.#quit.signal.aborted) return;
    const fetched = this.#fetch(projectId, baseBranch, FOLDER_FETCH_INTERVAL_MS).catch(() => {});
    await inTime<unknown, void>(fetched, FOLDER_START_FETCH_MS, () => {});
  }

  /** Fetches what is new now. Gives why that failed, or null. */
  fetch(projectId: string): Promise<string | null> {
    return this.#fetch(projectId, null, 0);
  }

  /** Tells where each repository stands against its remote, as far as that was fetched, now if asked to. */
  async status({ projectId, baseBranch, fetch }: Branch & { fetch?: boolean | undefined }): Promise<FolderSync> {
    const { controller } = this.#options;
    // A slow remote must not hold up who else needs the folder.
    const fetchError = fetch ? await this.#fetch(projectId, baseBranch, FOLDER_FETCH_INTERVAL_MS) : null;
    const { includeUntracked } = controller.projects.grant(projectId);
    const key = [projectId, baseBranch ?? "", includeUntracked].join("\0");
    const shared = this.#reads.get(key);
    if (shared && performance.now() - shared.at < FOLDER_READ_SHARE_MS)
      return { repos: await shared.repos, fetchError };

    const read: Read = {
      at: performance.now(),
      repos: controller.projectFolderOperation(projectId, (layout) =>
        readFolderSync(repositories(layout), baseBranch, { includeUntracked }),
      ),
    };
    this.#reads.set(key, read);
    try {
      return { repos: await read.repos, fetchError };
    } catch (error) {
      if (this.#reads.get(key) === read) this.#reads.delete(key);
      throw error;
    }
  }

  /** Brings each repository that is only behind its remote up to that. */
  async pull({ projectId, baseBranch }: Branch): Promise<FolderPull> {
    const { controller, git } = this.#options;
    await this.#fetch(projectId, baseBranch, FOLDER_PULL_FETCH_REUSE_MS);
    const pulling = { git, scratchRoot: await scratchFolder(controller.database.dataDir) };
    try {
      const repos = await controller.projectFolderOperation(projectId, async (layout) => {
        const outcomes: FolderPull["repos"] = [];
        for (const repo of repositories(layout)) outcomes.push(await pulled(pulling, repo, baseBranch));
        return outcomes;
      });
      if (repos.some(({ status }) => status === "pulled")) this.#options.pulled(projectId);
      return { repos };
    } finally {
      this.#reads.clear();
    }
  }

  /** Stops every fetch that still waits for its remote. */
  close(): void {
    this.#quit.abort();
  }

  /** Fetches all repositories of the project, unless somebody did so less than `reuseMs` ago. */
  #fetch(projectId: string, baseBranch: BaseBranch, reuseMs: number): Promise<string | null> {
    const key = [projectId, baseBranch ?? ""].join("\0");
    const latest = this.#fetches.get(key);
    if (latest && performance.now() - latest.at < reuseMs) return latest.failure;
    // Two at once in one repository would fail over each other's locks.
    const failure = this.#fetching.run(projectId, () => this.#fetchAll(projectId, baseBranch));
    const fetch: Fetch = { at: performance.now(), failure };
    this.#fetches.set(key, fetch);
    const forget = () => {
      if (this.#fetches.get(key) === fetch) this.#fetches.delete(key);
    };
    fetch.failure.then((failed) => {
      // What was read before does not know the new commits.
      this.#reads.clear();
      // The network may be back a moment later.
      if (failed) forget();
    }, forget);
    return fetch.failure;
  }

  async #fetchAll(projectId: string, baseBranch: BaseBranch): Promise<string | null> {
    const { controller, git } = this.#options;
    const repos = repositories(await controller.projectLayout(projectId));
    const signal = AbortSignal.any([this.#quit.signal, timeLimit(FOLDER_FETCH_TIMEOUT_MS)]);
    const failures = await Promise.all(
      repos.map(async (repo) => {
        const fetching = this.#programs
          .allowed(git, repo.path, signal)
          .then((programs) => fetchRepo(git, repo, baseBranch, signal, programs));
        const failure = await fetching.catch(() =>
          signal.aborted
            ? "The remote didn’t answer within 20 s, so new commits weren’t checked."
            : "Git couldn’t check the remote for new commits.",
        );
        return failure && repos.length > 1 ? `${repo.name}: ${failure}` : failure;
      }),
    );
    return cutText(failures.filter(Boolean).join(" "), MAX_FETCH_ERROR) || null;
  }
}

function repositories({ rootRepo, subRepos }: FolderLayout): RepoEntry[] {
  return [rootRepo, ...subRepos].filter(({ kind }) => kind === "git");
}

async function pulled(pulling: Pulling, repo: RepoEntry, baseBranch: BaseBranch): Promise<FolderPull["repos"][number]> {
  try {
    return await pullRepo(pulling, repo, baseBranch);
  } catch (error) {
    const { dir, name } = repo;
    return { dir, name, status: "refused", message: error instanceof Error ? error.message : "Git did not pull." };
  }
}
