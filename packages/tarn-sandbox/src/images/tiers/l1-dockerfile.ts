/*
 * Renders the Dockerfile of an L1 as text, from a base image and a list of tool entries. Packages
 * share one step and root commands get a step each, and every script is encoded to fit into one
 * RUN line. The text needs no files beside it, so it can be given to docker build on standard
 * input.
 */
import { GLOBAL_GITIGNORE_CONTENT } from "#shared/workspace/global-gitignore.ts";
import { nixToolsScript, rootCommandsScript } from "../tools/install-script.ts";
import { toolSpecOf } from "../tools/sandbox-toolchain.ts";
import { splitToolSpecs } from "../tools/tool-entries.ts";
import { LABEL_TOOLCHAIN } from "./tier-keys.ts";

const GLOBAL_GITIGNORE_PATH = "/etc/gitignore";
const INSTALL_GLOBAL_GITIGNORE_CMD = `git config --system core.excludesFile ${GLOBAL_GITIGNORE_PATH}`;
const LOCAL_TOOLS_SPEC = "/opt/tarn/l1-tools.spec";

/** A step that runs a script of any content. What changes in the script changes the step, and so builds it anew. */
function bashRunStep(script: string): string {
  // Base64 holds no quotes, dollar signs or line breaks, so any script fits between the single
  // quotes. The step's exit code is that of bash, the last in the pipe.
  return `RUN printf %s '${Buffer.from(script, "utf8").toString("base64")}' | base64 -d | bash -l`;
}

/** Builds the base image with a project's tools. A container from there has them installed. */
export function renderL1Dockerfile({
  baseImage,
  tools: entries,
  key,
}: {
  baseImage: string;
  /** Normalised. */
  tools: readonly string[];
  key: string;
}): string {
  const { tools, commands } = splitToolSpecs(entries);
  // The quoted end marker keeps the shell from expanding the patterns. The content has to end in a
  // line break, or the marker would not stand on a line of its own.
  const ignore = `set -e
cat >${GLOBAL_GITIGNORE_PATH} <<'TARN_GITIGNORE_EOF'
${GLOBAL_GITIGNORE_CONTENT}TARN_GITIGNORE_EOF
${INSTALL_GLOBAL_GITIGNORE_CMD}
`;
  const counts = `${tools.length} tool(s)${commands.length > 0 ? `, ${commands.length} root command(s)` : ""}`;
  const steps = [
    `# tarn L1 (layered) — cacheKey ${key}
# What changes most seldom comes first, since everything behind a change is built anew:
# first what no repository takes in, then the Nix packages, then the root commands one by one,
# because they may use the packages and depend on each other.
FROM ${baseImage}
LABEL ${LABEL_TOOLCHAIN}=${key}`,
    `# what no repository takes in\n${bashRunStep(ignore)}`,
    ...(tools.length > 0
      ? [`# nix toolchain (incl. dev/lib outputs): ${tools.join(", ")}\n${bashRunStep(nixToolsScript(tools))}`]
      : []),
    ...commands.map(
      (command, index) =>
        `# tools run ${index + 1} of ${commands.length} (as root)\n${bashRunStep(rootCommandsScript([command]))}`,
    ),
    `RUN echo "tarn L1 ready: 0 repo(s), ${counts}, key ${key}"`,
  ];
  if (entries.length > 0) {
    // The spec must hold no single quote itself, as it stands between two in the script.
    const write = `set -e\nmkdir -p /opt/tarn\nprintf %s '${toolSpecOf(entries)}' >${LOCAL_TOOLS_SPEC}\n`;
    steps.push(`# what a container finds installed\n${bashRunStep(write)}`);
  }
  return `${steps.join("\n\n")}\n`;
}
