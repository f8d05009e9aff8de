import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { docker, program } from "./docker-engine.ts";

/** The texts of this pattern in any file of any layer that an image has beyond its base, removed ones included. */
export function foundInLayers(image: string, pattern: string): string[] {
  const foldersOf = (name: string) => {
    const { UpperDir = "", LowerDir = "" } = JSON.parse(
      docker("inspect", "--format", "{{json .GraphDriver.Data}}", name),
    );
    return `${UpperDir}:${LowerDir}`.split(":").filter(existsSync);
  };
  const below = foldersOf(L0_BASE_IMAGE);
  const own = foldersOf(image).filter((folder) => !below.includes(folder));
  // An engine elsewhere has to send all that it has of the image, which takes long.
  const search = own.length > 0 ? 'grep -rhaoE "$pattern" "$@"' : '"$1" save "$2" | grep -aoE "$pattern"';
  const args = own.length > 0 ? own : [program, image];
  const script = `pattern=$1; shift; ${search} | sort -u`;
  const { stdout } = spawnSync("sh", ["-c", script, "sh", pattern, ...args], { encoding: "utf8" });
  return stdout.split("\n").filter(Boolean);
}
