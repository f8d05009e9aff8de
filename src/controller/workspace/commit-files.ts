import { join } from "node:path";
import { git, repositoryLayout } from "./git.ts";
import { throwawayRepository } from "./throwaway-repository.ts";

/**
 * Puts files of a commit into a folder, as a checkout would: with line ends, and with the filters of the person's own
 * settings. The repository's settings are not used, since an agent can have written them, and nothing of the repository
 * is touched.
 */
export async function checkOutFiles(
  repository: string,
  commit: string,
  paths: readonly string[],
  folder: string,
): Promise<void> {
  const { commonDir } = await repositoryLayout(repository);
  await using own = await throwawayRepository();
  const env = {
    ...own.environmentFor(folder),
    GIT_OBJECT_DIRECTORY: join(commonDir, "objects"),
  };
  await git(folder, ["read-tree", commit], { env });
  await git(folder, ["checkout-index", "-z", "--stdin"], { env, input: paths.map((path) => `${path}\0`).join("") });
}
