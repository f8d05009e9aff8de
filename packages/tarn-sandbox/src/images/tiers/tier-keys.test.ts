/*
 * Pins down how images are keyed and tagged, and which project files count towards a setup. The
 * expected keys are hashes of JSON written out by hand, so a change to a version, a field or the
 * order of fields in tier-keys.ts fails here until the text is changed with it. The digest tests
 * work on real files in a temporary folder.
 */
import { hash } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { isSetupSensitivePath, setupFilesDigest } from "./setup-files.ts";
import { l1ImageTag, l2DepsImageTag, localL1Key, localL2Keys, sandboxArch } from "./tier-keys.ts";

const config = { services: [], repoSetups: [{ dir: ".", setup: ["make"] }], appSetups: [], appEnvs: [] };

function keyOf(text: string): string {
  return hash("sha256", text).slice(0, 32);
}

test("an L1 is known by its tools, whatever their order, and by the order of its commands", () => {
  const { key, tools } = localL1Key([" jq", "fd", "jq", "run:b", "run:a"], "aarch64");
  expect(tools).toEqual(["fd", "jq", "run:b", "run:a"]);
  // Plain tools are sorted under "t", while commands keep their given order under "c", a field
  // that is left out when there are none.
  const text = '{"r":[],"t":["fd","jq"],"c":["run:b","run:a"],"b":"10","a":"aarch64","v":"4","s":""}';
  expect(key).toBe(keyOf(text));
  expect(localL1Key(["run:a", "run:b", "fd", "jq"], "aarch64").key).not.toBe(key);
});

test("an L2 changes with its base image, but not what makes it like others", () => {
  const inputs = { tools: ["jq"], arch: "x86_64", source: "head", config, baseId: "sha256:1" } as const;
  const { key, toolchain } = localL2Keys(inputs);
  const l1 = keyOf('{"r":[],"t":["jq"],"b":"10","a":"x86_64","v":"4","s":"head\\u0000sha256:1"}');
  expect(key).toBe(keyOf(`{"l1":"${l1}","s":${JSON.stringify(config)},"v":"12","a":"x86_64"}`));
  for (const changed of [{ baseId: null }, { source: "next" }]) {
    // The toolchain is made with an empty source, so neither change reaches it; the config is part
    // of both keys.
    const keys = localL2Keys({ ...inputs, ...changed });
    expect([keys.key === key, keys.toolchain === toolchain]).toEqual([false, true]);
  }
  expect(localL2Keys({ ...inputs, config: { ...config, repoSetups: [] } }).toolchain).not.toBe(toolchain);
});

test("tags hold what Docker takes", () => {
  // The installation's dash goes and its capitals become small, and of the key's 20 characters the
  // tag keeps 16.
  const [installation, project, key] = ["AB-12cdef-99", "0f0e0d0c-1111", "0123456789abcdef0123"];
  expect(l1ImageTag(installation, project, key)).toBe("tarn-local-ab12cdef/sb-l1-0f0e0d0c:0123456789abcdef");
  expect(l2DepsImageTag("ab12cdef-99", project, key)).toBe(
    "tarn-local-ab12cdef/sb-l2-0f0e0d0c-deps.stage:0123456789abcdef",
  );
});

test.each([
  ["arm64", "aarch64"],
  ["aarch64", "aarch64"],
  ["amd64", "x86_64"],
  ["unknown", null],
  ["", null],
])("a daemon on %j builds for %s", (name, arch) => {
  expect(sandboxArch(name)).toBe(arch);
});

test("a setup depends on manifests, migrations and examples of settings, not on code", () => {
  const inputs = ["a/package.json", "requirements-dev.txt", "Dockerfile.web", ".env.example", "db/migrate/1.rb"];
  // A bare "migrate" is a file name here, and folder names count only for the parts before the
  // last.
  const others = ["src/app.ts", "package.json.md", "requirements.md", "migrate", "my.env"];
  expect([...inputs, ...others].filter(isSetupSensitivePath)).toEqual(inputs);
});

test("the state of setup files is that of their contents, and no state when one can't be read", async () => {
  const root = await temporaryFolder();
  await writeFile(join(root, "go.mod"), "module a");
  await writeFile(join(root, "app.go"), "1");
  const digest = await setupFilesDigest(root, ["app.go", "go.mod"]);
  expect(digest).toBe(hash("sha256", `[["go.mod","${hash("sha256", "module a")}"]]`));
  await writeFile(join(root, "app.go"), "2");
  expect(await setupFilesDigest(root, ["go.mod", "app.go"])).toBe(digest);
  // A listed file that does not exist adds no entry, so the digest stays the same.
  expect(await setupFilesDigest(root, ["go.mod", "go.sum"])).toBe(digest);
  // A folder in the file's place exists but has no content to hash, so each call puts a new random
  // id in its entry and no two digests agree.
  await mkdir(join(root, "go.sum"));
  const unreadable = () => setupFilesDigest(root, ["go.mod", "go.sum"]);
  expect(await unreadable()).not.toBe(await unreadable());
});
