// Records in the sandbox image's Dockerfile what is published now for the versions and digests that it leaves open.
import { readFileSync, writeFileSync } from "node:fs";
import { publishedPins } from "../packages/tarn-sandbox/src/images/base/published-pins.ts";

const file = new URL("../packages/tarn-sandbox/src/images/base/Dockerfile", import.meta.url);
let dockerfile = readFileSync(file, "utf8");
for (const [name, value] of Object.entries(await publishedPins(dockerfile))) {
  dockerfile = dockerfile.replace(`ARG ${name}=\n`, `ARG ${name}=${value}\n`);
  console.log(`${name} ${value}`);
}
writeFileSync(file, dockerfile);
