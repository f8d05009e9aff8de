/*
 * Turns a set of runner files into one bash script and runs it in a container over standard input.
 * The script consists of variables, the shared bash functions, and then one function call for each
 * file, so contents travel as quoted arguments. It answers with an exit code and with lines that
 * name an outcome and a path, which appRunnersWriter sorts into lists for its caller.
 */
import { shellQuote } from "../../../definition/service-health.ts";
import { sandboxFile } from "../../../sandbox-file.ts";
import type { RunnerFiles, RunnerFilesWritten } from "../../../sandboxes/dependencies.ts";
import { runBash } from "../profile/run-bash.ts";
import { shellVariables } from "../profile/shell-variables.ts";
import type { ContainerTarget, DockerRunner } from "../runner.ts";
import { GENERATED_FILES } from "./app-secrets-helper.ts";
import { GENERATED_MARK, SECRET_NAMES_HEADER } from "./dotenv-files.ts";
import { CONTAINER_RUNNER_LAYOUT as LAYOUT, RUNNERS_ENV_ROOT } from "./layout.ts";

const RUNNERS_HEADER = "# tarn-sandbox app runners";
const WRITE_RUNNERS = sandboxFile("adapters/docker/runner-files/write-runners.sh");
const OUTPUT_BYTES = 65_536;
/**
 * The exit code with which the script says that there is no memory to hold the environments.
 */
const NO_TMPFS = 3;

/** The bash script that puts the files into a container. */
export function containerRunnersScript({ env, scripts, dotenv, scrub = [], unknown }: RunnerFiles): string {
  const call = (name: string, ...args: string[]) => `${[name, ...args.map(shellQuote)].join(" ")}\n`;
  // Environments come first, so a container without memory for them is left before a script or
  // dotenv file is written. Their paths are cut to what follows the root:
  // /dev/shm/tarn-runners/env/app-web.sh becomes env/app-web.sh. This holds only for paths below
  // that root.
  const steps = [
    call("begin_environment"),
    ...env.map(({ path, content }) => call("environment", path.slice(RUNNERS_ENV_ROOT.length + 1), content)),
    call("end_environment"),
    call("begin_scripts"),
    ...scripts.map(({ path, content, exec }) => call("script", path, exec ? "755" : "644", content)),
    call("end_scripts"),
    ...dotenv.map(({ dir, name, path, content }) => call("dotenv", dir, name, path, content)),
    ...scrub.map((dir) => call("scrub", `/workspace/${dir}`, dir === "." ? ".env" : `${dir}/.env`)),
  ];
  const variables = {
    root: RUNNERS_ENV_ROOT,
    bin: LAYOUT.bin,
    profile: LAYOUT.profile,
    mark: GENERATED_MARK,
    names_header: SECRET_NAMES_HEADER,
    keeps: unknown ? "1" : "",
  };
  // The variables stand first because the bash text after them reads them.
  const definitions = shellVariables(variables) + GENERATED_FILES + WRITE_RUNNERS;
  // Bash takes its standard input a character at a time, but for "cat". In braces, a script that broke off does nothing.
  return `${RUNNERS_HEADER}\neval "$(cat)"\n${definitions}{\n${steps.join("")}exit 0\n}\n`;
}

/** Gives what writes the files into a container, as the user who works there. */
export function appRunnersWriter(docker: DockerRunner) {
  return async (target: ContainerTarget, files: RunnerFiles): Promise<RunnerFilesWritten> => {
    const { code, stdout } = await runBash(docker, target, containerRunnersScript(files), OUTPUT_BYTES);
    if (code === NO_TMPFS) throw new Error("the container has no /dev/shm tmpfs");
    if (code !== 0) throw new Error(`exit ${code}`);
    // A line such as "kept", a tab and "api/.env" puts that path among the kept ones. Lines of
    // another form are passed over.
    const told = stdout.split("\n").map((line) => /^(kept|failed|scrubbed)\t(.+)$/.exec(line));
    const paths = (outcome: string) => told.flatMap((line) => (line?.[1] === outcome ? line[2]! : []));
    const scrubbed = paths("scrubbed");
    return { kept: paths("kept"), failed: paths("failed"), ...(scrubbed.length > 0 && { scrubbed }) };
  };
}
