import { hash } from "node:crypto";
import {
  imageRepository,
  LABEL_INSTALLATION,
  LABEL_PREFIX,
  LABEL_TIER,
  LABEL_TIER_BASE,
  LABEL_TIER_ENV_FINGERPRINT,
  LABEL_TIER_HOST_OUTPUTS,
  LABEL_TIER_KEY,
  LABEL_TIER_LAYOUT,
  LABEL_TIER_PROJECT,
  LABEL_TIER_SETUP_DIGEST,
  LABEL_TIER_SOURCE,
  LABEL_TIER_TOOLCHAIN,
  short8,
} from "../../adapters/docker/names.ts";
import type { Labels } from "../../adapters/docker/workspace/daemon.ts";
import type { L2Config } from "../../definition/plan/l2-config.ts";
import { toolchainSpec } from "../tools/sandbox-toolchain.ts";
import { isRootCommandSpec } from "../tools/tool-entries.ts";

// Images are built in tiers: L1 is the base image with a project's tools, and L2 is an L1 in which the project's setup
// has run. A tier's key is made of exactly what the image is made of, so whatever changes builds another image.

/** To be changed with the way in which an L1 is built: it makes all of them anew, and so the L2s. */
const L1_SETUP_VERSION = "4";
/** What the tiers expect of the base image. */
const DOCKER_BASE_VERSION = "10";
const L2_SETUP_VERSION = "12";
/** How an L2 keeps what its setup made. One of another layout is of no use. */
export const L2_LAYOUT = "setup-stashed-1";
/** The tier of the images that an L2 is made from, which go with its build. */
export const L2_DEPS = "L2-deps";
/** How many volumes with data are kept beside an L2. */
export const LABEL_TIER_DATA = `${LABEL_PREFIX}.tier.data`;
/** Says which tools an image holds to whoever does not know this installation. */
export const LABEL_TOOLCHAIN = "tarn.toolchain";

/** A processor as images are keyed by it. */
export type SandboxArch = "aarch64" | "x86_64";

/** Null for a daemon that does not say on what it runs: it gets no tiers. */
export function sandboxArch(name: string): SandboxArch | null {
  if (name === "" || name === "unknown") return null;
  return name === "aarch64" || name === "arm64" ? "aarch64" : "x86_64";
}

type L1Inputs = {
  /** Normalised. */
  tools: readonly string[];
  arch: SandboxArch;
  /** Names the project's files, for an L2 that is made of them; empty for the tools alone. */
  source: string;
};

function dockerL1CacheKey({ tools, arch, source }: L1Inputs): string {
  const commands = tools.filter(isRootCommandSpec);
  return keyOf({
    r: [], // Repositories come with the workspace, not with the image.
    t: tools.filter((tool) => !isRootCommandSpec(tool)).sort(),
    ...(commands.length > 0 && { c: commands }),
    b: DOCKER_BASE_VERSION,
    a: arch,
    v: L1_SETUP_VERSION,
    s: source,
  });
}

/** The key of the tools alone. */
function dockerL1ToolchainKey(tools: readonly string[], arch: SandboxArch): string {
  return dockerL1CacheKey({ tools, arch, source: "" });
}

/** The key of a project's L1, and the tools that it holds. */
export function localL1Key(wanted: readonly string[], arch: SandboxArch): { key: string; tools: string[] } {
  const { tools } = toolchainSpec(wanted);
  return { key: dockerL1ToolchainKey(tools, arch), tools };
}

export type L2Inputs = {
  tools: readonly string[];
  arch: SandboxArch;
  /** Names the state of the project's files. */
  source: string;
  config: L2Config;
  /** The base image's id; null when it is unknown. */
  baseId: string | null;
};

/** The key of an L2, and the one that it shares with those of other files or on another base image. */
export function localL2Keys({ tools: wanted, arch, source, config, baseId }: L2Inputs) {
  const { key: toolchain, tools } = localL1Key(wanted, arch);
  const l1 = dockerL1CacheKey({ tools, arch, source: `${source}\0${baseId ?? ""}` });
  return { key: l2CacheKey(l1, config, arch), toolchain: l2CacheKey(toolchain, config, arch) };
}

function l2CacheKey(l1: string, config: L2Config, arch: SandboxArch): string {
  return keyOf({ l1, s: config, v: L2_SETUP_VERSION, a: arch });
}

function keyOf(inputs: object): string {
  return hash("sha256", JSON.stringify(inputs)).slice(0, 32);
}

export function l1ImageTag(installationId: string, projectId: string, key: string): string {
  return `${imageRepository(installationId)}/sb-l1-${short8(projectId)}:${key.slice(0, 16)}`;
}

export function l2ImageTag(installationId: string, projectId: string, key: string): string {
  return `${imageRepository(installationId)}/sb-l2-${short8(projectId)}:${key.slice(0, 16)}`;
}

export function l2DepsImageTag(installationId: string, projectId: string, key: string): string {
  const project = projectId.slice(0, 8);
  return `${imageRepository(installationId)}/sb-l2-${project}-deps.stage:${key.slice(0, 16)}`;
}

/** Whose image it is, and which. */
type Owned = { installationId: string; projectId: string; key: string };

export function l1Labels({ installationId, projectId, key, baseId }: Owned & { baseId: string }): Labels {
  return {
    [LABEL_INSTALLATION]: installationId,
    [LABEL_TIER]: "L1",
    [LABEL_TIER_PROJECT]: projectId,
    [LABEL_TIER_KEY]: key,
    [LABEL_TIER_BASE]: baseId,
  };
}

export function l2DepsLabels({ installationId, projectId, key }: Owned): Labels {
  return {
    [LABEL_INSTALLATION]: installationId,
    [LABEL_TIER]: L2_DEPS,
    [LABEL_TIER_PROJECT]: projectId,
    [LABEL_TIER_KEY]: key,
  };
}

export type L2Facts = Owned & {
  toolchain: string;
  source: string;
  baseId: string;
  envFingerprint: string;
  /** Null when the setup changed what an image does not carry, so that it has to run again everywhere. */
  setupDigest: string | null;
  /** The outputs that are kept beside the image. */
  hostOutputs: string | null;
  /** How many volumes with its services' data are. */
  dataVolumes: number;
};

export function l2Labels(facts: L2Facts): Labels {
  const { installationId, projectId, key, toolchain, source, baseId, envFingerprint, setupDigest, hostOutputs } = facts;
  return {
    ...(hostOutputs !== null && { [LABEL_TIER_HOST_OUTPUTS]: hostOutputs }),
    ...(setupDigest !== null && { [LABEL_TIER_SETUP_DIGEST]: setupDigest }),
    [LABEL_TIER_ENV_FINGERPRINT]: envFingerprint,
    [LABEL_TIER_LAYOUT]: L2_LAYOUT,
    [LABEL_INSTALLATION]: installationId,
    [LABEL_TIER]: "L2",
    [LABEL_TIER_PROJECT]: projectId,
    [LABEL_TIER_KEY]: key,
    [LABEL_TIER_TOOLCHAIN]: toolchain,
    [LABEL_TIER_SOURCE]: source,
    [LABEL_TIER_BASE]: baseId,
    [LABEL_TIER_DATA]: String(facts.dataVolumes),
    [LABEL_TOOLCHAIN]: toolchain,
  };
}
