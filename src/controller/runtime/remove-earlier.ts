import { dirname } from "node:path";
import { DockerLocator } from "#sandbox/adapters/docker/workspace/location.ts";
import { removeInstallation } from "#sandbox/images/remove-installation.ts";
import { syncDirectory } from "../base/paths.ts";
import { removeFolder } from "../base/remove-folder.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { earlierData } from "../storage/earlier-data.ts";
import { machineDocker } from "./docker.ts";

/** Removes what an update or a restore kept beside the data directory, with all that it has in Docker. */
export async function removeEarlier({ dataDir, path }: { dataDir: string; path: string }): Promise<void> {
  const earlier = (await earlierData(dataDir)).find((one) => one.path === path);
  if (!earlier) throw new Error("This data is gone already. Measure again.");
  // First, since only this data tells which containers are its own.
  if (earlier.installationId) await removeFromDocker(earlier.installationId);
  await removeFolder(path);
  await syncDirectory(dirname(path));
}

async function removeFromDocker(installationId: string): Promise<void> {
  const docker = machineDocker(process.env);
  if (!docker.binary) return;
  try {
    await removeInstallation(docker.run, await new DockerLocator(docker.run).read(), installationId);
  } catch (error) {
    throw new Error(
      `What this data keeps in Docker has to go with it. ${sentenceOf(error, "Docker did not say why it stays.")}`,
    );
  }
}
