import { createHash } from "node:crypto";
import { COMMAND_PREFIX } from "#shared/sandbox/command-label.ts";

// Ownership rests on labels, never on names alone: what carries another installation's label is left untouched.

export const LABEL_PREFIX = "com.tarn.local";
const NAME_PREFIX = "tarn-local";

const label = (suffix: string) => `${LABEL_PREFIX}.${suffix}`;

export const LABEL_INSTALLATION = label("installation");
export const LABEL_WORKSPACE = label("workspace");
export const LABEL_GENERATION = label("generation");
export const LABEL_SERVICE = label("service");
export const LABEL_SERVICE_CONFIG = label("service-config");

/** On images that were built for a project, and on the data volumes kept beside them. */
export const LABEL_TIER = label("tier");
/** The tier of kept data. */
export const L2_DATA = "L2-data";
export const LABEL_TIER_KEY = label("tier.key");
export const LABEL_TIER_PROJECT = label("project");
export const LABEL_TIER_BASE = label("tier.base");
export const LABEL_TIER_TOOLCHAIN = label("tier.toolchain");
export const LABEL_TIER_SOURCE = label("tier.source");
export const LABEL_TIER_SETUP_DIGEST = label("tier.setup-digest");
export const LABEL_TIER_LAYOUT = label("tier.layout");
export const LABEL_TIER_ENV_FINGERPRINT = label("tier.env-fingerprint");
export const LABEL_TIER_HOST_OUTPUTS = label("l2.host-outputs");
export const LABEL_TIER_SERVICE = label("tier.service");
export const LABEL_TIER_PATH = label("tier.path");
export const LABEL_TIER_SERVICE_IMAGE = label("tier.service-image");

/** The `docker` argument that shows only this installation's objects. */
export function ownedBy(installationId: string): string[] {
  return ["--filter", `label=${LABEL_INSTALLATION}=${installationId}`];
}

/** The same for its containers. */
export function ownContainers(installationId: string): string[] {
  return [...ownedBy(installationId), "--filter", `name=${ownContainerNames(installationId)}`];
}

/**
 * The pattern of the names of an installation's containers. What the person starts from its images, or from a snapshot
 * of such a container, has their labels too.
 */
export function ownContainerNames(installationId: string): string {
  return `^/(${containerPrefix(installationId)}|${COMMAND_PREFIX})`;
}

export function containerPrefix(installationId: string): string {
  return `${NAME_PREFIX}-${installationId.slice(0, 8)}-`;
}

export function workspaceContainerName(installationId: string, workspaceId: string): string {
  return containerPrefix(installationId) + workspaceId;
}

export function workspaceHostName(workspaceId: string): string {
  return `tarn-${workspaceId.slice(0, 8)}`;
}

export function serviceContainerName(workspaceContainer: string, service: string): string {
  return `${workspaceContainer}-${service.toLowerCase()}`;
}

export function serviceVolumeName(workspaceContainer: string, service: string, dataPath: string): string {
  return `${serviceContainerName(workspaceContainer, service)}-${pathHash(dataPath)}`;
}

/** The beginning of the names of an installation's images. */
export function imageRepository(installationId: string): string {
  return `${NAME_PREFIX}-${short8(installationId)}`;
}

/** Of the data that a project's image keeps for new threads. */
export function keptVolumeName(
  installationId: string,
  { projectId, key, service, path }: { projectId: string; key: string; service: string; path: string },
): string {
  const image = `${NAME_PREFIX}-${short8(installationId)}-l2-${short8(projectId)}-${key.slice(0, 16)}`;
  return `${image}-${service.toLowerCase()}-${pathHash(path)}`;
}

/** A text's first characters that a name may hold anywhere. */
export function short8(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]/g, "")
    .slice(0, 8);
}

/** Tells the volumes of a service's data paths apart. */
function pathHash(dataPath: string): string {
  return createHash("sha256").update(dataPath).digest("hex").slice(0, 8);
}
