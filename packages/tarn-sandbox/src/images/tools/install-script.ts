import { shellQuote } from "../../definition/service-health.ts";
import { packageManagerNpmSpec, pinnedManager } from "./package-manager-pins.ts";
import { nixAttrOf, pinnedVersionOf, splitToolSpecs } from "./tool-entries.ts";

/** Links to what Nix built. */
export const L1_TOOLS_DIR = "/opt/tarn/l1-tools";
/** Holds the package managers of a version that Nix does not have. */
export const L1_PACKAGE_MANAGERS_DIR = "/opt/tarn/l1-pm";

const EXPRESSION_FILE = "/tmp/tarn-l1-tools.nix";
/** By its name it is loaded after that of Nix, which puts the image's own programs first. */
const PROFILE_FILE = "/etc/profile.d/tarn-nix-tools.sh";

/** One environment with everything of the packages but what only people read. */
export function toolsNixExpr(attributes: readonly string[]): string {
  return `let
  pkgs = import <nixpkgs> { };
  names = [ ${attributes.map((attribute) => `"${attribute}"`).join(" ")} ];
  unwanted = [ "man" "doc" "info" "devdoc" "debug" "jit" ];
  outputsOf = package: map (output: package.\${output})
    (builtins.filter (output: !(builtins.elem output unwanted)) (package.outputs or [ "out" ]));
  find = name: builtins.foldl' (set: key: set.\${key}) pkgs (pkgs.lib.splitString "." name);
in pkgs.buildEnv {
  name = "tarn-l1-tools";
  paths = builtins.concatMap (name: outputsOf (find name)) names;
  ignoreCollisions = true;
}
`;
}

/** Puts the tools before what a login shell has. Programs of the system go on loading the system's libraries. */
export function nixDevProfile(pinned: boolean): string {
  const paths = {
    PATH: [...(pinned ? [`${L1_PACKAGE_MANAGERS_DIR}/bin`] : []), `${L1_TOOLS_DIR}/bin`],
    PKG_CONFIG_PATH: [`${L1_TOOLS_DIR}/lib/pkgconfig`, `${L1_TOOLS_DIR}/share/pkgconfig`],
    CPATH: [`${L1_TOOLS_DIR}/include`],
    LIBRARY_PATH: [`${L1_TOOLS_DIR}/lib`],
  };
  // An empty end would mean the current folder, and so a header of the project in the place of one of the system.
  return Object.entries(paths)
    .map(([name, folders]) => `export ${name}="${folders.join(":")}\${${name}:+:$${name}}"\n`)
    .join("");
}

/** Installs pinned package managers with npm. When that fails, those of Nix stay. */
export function pinnedPackageManagersScript(pins: readonly string[], folder = L1_PACKAGE_MANAGERS_DIR): string[] {
  if (pins.length === 0) return [];
  const pinned = pins.map(pinnedManager);
  const wanted = pinned.map(({ manager, version }) => `${manager}@${version}`).join(" ");
  const packages = pinned.map(packageManagerNpmSpec);
  const managers = [...new Set(pinned.map(({ manager }) => manager))];
  const kept = `keeping the Nix ${managers.join(" and ")} on PATH.`;
  const versions = managers.map(
    (manager) => `version=$(${folder}/bin/${manager} --version) && echo "  ${manager} $version"`,
  );
  const warn = (text: string) => `echo ${shellQuote(`WARNING: ${text}`)} >&2`;
  return [
    `echo ${shellQuote(`── pinned package managers: ${wanted} (npm: ${packages.join(" ")}) ──`)}`,
    `rm -rf ${folder}`,
    `tools_path=${L1_TOOLS_DIR}/bin:$PATH`,
    'if PATH="$tools_path" command -v npm >/dev/null 2>&1; then',
    `  if PATH="$tools_path" npm install --global --prefix ${folder} --no-audit --no-fund ${packages.map(shellQuote).join(" ")} &&`,
    `    (cd / && PATH="$tools_path" && export PATH && ${versions.join(" && ")}); then`,
    "    :",
    "  else",
    `    rm -rf ${folder}`,
    `    ${warn(`npm could not install ${wanted}, or it does not run (npm's output is above): ${kept}`)}`,
    "  fi",
    "else",
    `  ${warn(`${wanted} is installed with npm, and tools has no Node.js (for example nodejs_22): ${kept}`)}`,
    "fi",
  ];
}

/** Builds the environment of these Nix entries and puts it on the path of login shells. */
export function nixToolsScript(entries: readonly string[]): string {
  const pins = entries.filter((entry) => pinnedVersionOf(entry) !== undefined);
  const attributes = [...new Set(entries.map(nixAttrOf))];
  return [
    "set -e",
    `cat >${EXPRESSION_FILE} <<'TARN_NIX_EOF'`,
    toolsNixExpr(attributes).trimEnd(),
    "TARN_NIX_EOF",
    'echo "── tool expression (all outputs) ──"',
    `cat ${EXPRESSION_FILE}`,
    ". /etc/profile.d/nix.sh 2>/dev/null || . /root/.nix-profile/etc/profile.d/nix.sh",
    `nix-build ${EXPRESSION_FILE} -o ${L1_TOOLS_DIR}`,
    `echo "── installed tool env: $(readlink -f ${L1_TOOLS_DIR}) ──"`,
    `count() { ls -A "${L1_TOOLS_DIR}/$1" 2>/dev/null | wc -l; }`,
    'echo "bin/ ($(count bin) binaries):"',
    `ls -A ${L1_TOOLS_DIR}/bin 2>/dev/null | sed 's/^/  /'`,
    'for folder in lib include lib/pkgconfig share/pkgconfig; do echo "$folder/: $(count "$folder") entries"; done',
    ...pinnedPackageManagersScript(pins),
    // Not every package looks for the time zones where Nix has them.
    `if [ ! -e /usr/share/zoneinfo ] && [ -d ${L1_TOOLS_DIR}/share/zoneinfo ]; then`,
    `  ln -s ${L1_TOOLS_DIR}/share/zoneinfo /usr/share/zoneinfo || true`,
    "fi",
    "mkdir -p /etc/profile.d",
    `cat >${PROFILE_FILE} <<'TARN_PROFILE_EOF'`,
    nixDevProfile(pins.length > 0).trimEnd(),
    "TARN_PROFILE_EOF",
  ].join("\n");
}

/**
 * Runs commands of any content as root, each in a login shell that stops at the first one that fails. They come as an
 * argument: what reads its input would swallow the commands behind it.
 */
export function rootCommandsScript(commands: readonly string[]): string {
  const run = (command: string) =>
    `bash -l -e -c "$(printf %s '${Buffer.from(command, "utf8").toString("base64")}' | base64 -d)" </dev/null`;
  return ["set -e", "export DEBIAN_FRONTEND=noninteractive", "cd /", ...commands.map(run)].join("\n");
}

/** Installs the tools and then runs the commands, which may need them. */
export function toolsInstallScript(entries: readonly string[]): string {
  const { tools, commands } = splitToolSpecs(entries);
  const parts = [];
  if (tools.length > 0) parts.push(nixToolsScript(tools));
  if (commands.length > 0) parts.push(rootCommandsScript(commands));
  // Joined by "&&", a part would go on behind a command that failed.
  return parts.map((part) => `(\n${part}\n)`).join("\nended=$?\n[ $ended -eq 0 ] || exit $ended\n") || "true";
}
