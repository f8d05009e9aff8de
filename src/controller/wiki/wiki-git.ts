import { devNull } from "node:os";
import { DISK_FULL } from "#shared/disk-full.ts";
import { explained } from "../base/sentence-of.ts";
import { KeptOutput, saysNoGit, ToolMissing, ToolProcess } from "../base/tool-process.ts";
import { GIT_LIMITS, saysNoRoom } from "../workspace/git/git-runner.ts";

const STDOUT_BYTES = 16_777_216;
const STDERR_LENGTH = 4_000;

/** Git is missing, or a command on the wiki's own repositories failed. */
export class WikiGitError extends Error {
  override readonly name = "WikiGitError";
  readonly stderr: string;
  /** The exit code, or null when it has none. */
  readonly code: number | null;

  constructor(message: string, { stderr = "", code = null }: { stderr?: string; code?: number | null } = {}) {
    super(message);
    this.stderr = stderr;
    this.code = code;
  }
}

/** The person's own settings and hooks have no say in the wiki's repositories. */
const SETTINGS = [
  "core.fsmonitor=false",
  `core.hooksPath=${devNull}`,
  "commit.gpgsign=false",
  "core.autocrlf=false",
  "core.quotepath=false",
].flatMap((setting) => ["-c", setting]);

const PASSED_ON = ["PATH", "SystemRoot", "WINDIR", "PATHEXT", "HOME", "USERPROFILE", "TMPDIR", "TEMP", "TMP"];

type Identity = { name: string; email: string };
type Output = { bytes: Buffer; exitCode: number | null; stderr: string };

async function run(folder: string, argv: readonly string[], identity?: Identity): Promise<Output> {
  const git = new ToolProcess({
    program: "git",
    argv: ["--no-pager", ...SETTINGS, ...argv],
    cwd: folder,
    env: environment(identity),
    timeoutMs: GIT_LIMITS.timeoutMs,
    // The next controller may change the same repository.
    endsWithThisProcess: true,
  });
  const stdout = new KeptOutput(git.stdout, STDOUT_BYTES);
  const stderr = new KeptOutput(git.stderr, STDERR_LENGTH);
  try {
    const exitCode = await git.ended;
    if (exitCode !== 0 && saysNoGit(stderr.text)) throw new ToolMissing(stderr.text);
    return { bytes: stdout.bytes, exitCode, stderr: git.errorText(stderr) };
  } catch (error) {
    if (error instanceof ToolMissing) throw new WikiGitError("Install Git to use the wiki.");
    throw error;
  }
}

function environment(identity: Identity | undefined): NodeJS.ProcessEnv {
  const passedOn = PASSED_ON.flatMap((name) => (process.env[name] ? [[name, process.env[name]]] : []));
  return {
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: devNull,
    GIT_TERMINAL_PROMPT: "0",
    LANGUAGE: "en",
    LC_ALL: "C",
    ...Object.fromEntries(passedOn),
    ...(identity && {
      GIT_AUTHOR_NAME: identity.name,
      GIT_AUTHOR_EMAIL: identity.email,
      GIT_COMMITTER_NAME: identity.name,
      GIT_COMMITTER_EMAIL: identity.email,
    }),
  };
}

/** What a git command prints. It begins with the name of the command. */
export async function wikiGit(folder: string, argv: readonly string[], identity?: Identity): Promise<string> {
  const { bytes, exitCode, stderr } = await run(folder, argv, identity);
  if (exitCode === 0) return bytes.toString();
  const failure = new WikiGitError(`Wiki storage failed (git ${argv[0]}).`, { stderr, code: exitCode });
  throw saysNoRoom({ stdout: "", stderr }) ? explained(failure, DISK_FULL) : failure;
}

/** A file of the repository as it was at a revision, or null when there was none. */
export async function wikiGitBlob(repository: string, revision: string, file: string): Promise<Buffer | null> {
  const { bytes, exitCode, stderr } = await run(repository, ["cat-file", "blob", `${revision}:${file}`]);
  if (exitCode === 0) return bytes;
  // Git says the same of a file that is not there and of one whose folder is lost.
  if (!(await wikiGit(repository, ["ls-tree", "--name-only", revision, "--", file]))) return null;
  throw new WikiGitError("Wiki storage failed (git cat-file).", { stderr, code: exitCode });
}
