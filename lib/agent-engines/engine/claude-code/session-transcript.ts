import { readdir, rm, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { SourceEnvironment } from "../../account-environment.ts";

/** Where Claude Code keeps what was said in a session: with the person's own, in a folder of its choice. */
export async function findSessionTranscript(sessionId: string, environment: SourceEnvironment): Promise<string | null> {
  const settings = environment["CLAUDE_CONFIG_DIR"] || join(environment["HOME"] || homedir(), ".claude");
  const projects = join(settings, "projects");
  const folders = await readdir(projects).catch(() => []);
  const paths = folders.map((folder) => join(projects, folder, `${sessionId}.jsonl`));
  const found = await Promise.all(
    paths.map((path) =>
      stat(path).then(
        () => path,
        () => null,
      ),
    ),
  );
  return found.find((path) => path !== null) ?? null;
}

/** Leaves nothing of a run among the person's own sessions. */
export async function removeSessionTranscript(sessionId: string, environment: SourceEnvironment): Promise<void> {
  const path = await findSessionTranscript(sessionId, environment);
  if (!path) return;
  await rm(path, { force: true });
  // Long results lie beside it.
  await rm(path.replace(/\.jsonl$/, ""), { recursive: true, force: true });
}
