import { repoRunnerName } from "../../adapters/docker/runner-files/layout.ts";

const BUILD = "/run/tarn-build";
const OUTPUTS = "/opt/tarn/l2/workspace";
const CHANGES = "/opt/tarn-l2-changes/root";

/** A repository whose setup runs while the image is built. */
export type DepsStep = {
  /** "." for the root. Its name is plain, so that it can stand in a command. */
  dir: string;
  /** Changes with all that should have the setup run again. */
  cacheKey: string;
};

/** Names a step's script for the build. It never stands in the Dockerfile, which the image tells. */
export function l2RepoSetupSecretId(index: number): string {
  return `tarn_repo_setup_${index}`;
}

/**
 * Builds an image in which the setups of repositories have run, each as a step that is used again while nothing changed.
 * They run one after another, or all beside each other; a later one's files win then.
 */
export function renderL2DepsDockerfile(
  l1Tag: string,
  steps: readonly DepsStep[],
  {
    parallel = false,
    linkCopies = true,
  }: {
    parallel?: boolean;
    /** Whether the engine can merge folders without a look at what is below them. */
    linkCopies?: boolean;
  } = {},
): string {
  const isParallel = parallel && steps.length > 1;
  const run = ({ dir, cacheKey }: DepsStep, index: number) => {
    const secret = `type=secret,id=${l2RepoSetupSecretId(index)},target=${BUILD}/repo-setup-${index}.sh`;
    const mounts = [secret, ...["files:src", "meta:meta"].map(bind)].map((mount) => `--mount=${mount}`).join(" ");
    const args = [index, repoRunnerName(dir), dir, ...(isParallel ? ["parallel"] : [])].join(" ");
    return `# Repo setup: ${dir} — cacheable layer; defers to the service tail on failure.
RUN ${mounts} \\
  TARN_SCRIPT_SHA=${cacheKey} bash -l ${BUILD}/meta/deps-step.sh ${args}`;
  };
  if (!isParallel) return joined([`# tarn L2 dependencies (layered)\nFROM ${l1Tag}`, ...steps.map(run)]);

  const copy = (folder: string, target: string) =>
    steps.map((_, index) => `COPY ${linkCopies ? "--link " : ""}--from=tarn-l2-repo-${index} ${folder}/ ${target}`);
  return joined([
    `# tarn L2 dependencies (parallel)\nFROM ${l1Tag} AS tarn-l2-base`,
    ...steps.map((step, index) => `FROM tarn-l2-base AS tarn-l2-repo-${index}\n${run(step, index)}`),
    "# The repo setups merged, in declaration order.\nFROM tarn-l2-base",
    [...copy(OUTPUTS, `${OUTPUTS}/`), ...copy(CHANGES, "/")].join("\n"),
  ]);
}

function bind(folders: string): string {
  const [source, target] = folders.split(":");
  return `type=bind,source=${source},target=${BUILD}/${target}`;
}

function joined(instructions: readonly string[]): string {
  return `${instructions.join("\n\n")}\n`;
}
