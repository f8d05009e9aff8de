/*
 * Runs ensureBaseImage against a scripted DockerRunner and looks at the commands it was asked for
 * and the states it told. The helper ensure turns those states into short labels and drives faked
 * timers, so that pauses between build attempts cost no real time. Other tests call dockerfileSha
 * directly, or publishedPins with fetch replaced. The last group needs a Docker engine, where it
 * builds small images and prunes them.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { LABEL_INSTALLATION } from "../../adapters/docker/names.ts";
import type { DockerRunner } from "../../adapters/docker/runner.ts";
import { DockerLocator } from "../../adapters/docker/workspace/location.ts";
import type { ImageState } from "../image-state.ts";
import { ensureBaseImage, L0_BASE_IMAGE, L0_SHA_LABEL, removeOldBaseImages } from "./base-image.ts";
import { dockerfileSha, L0_DOCKERFILE } from "./dockerfile.ts";
import { publishedPins } from "./published-pins.ts";

const DOCKERFILE = "FROM ubuntu:24.04\nRUN apt-get update\n";
const sha = dockerfileSha(DOCKERFILE);

// Only setTimeout is faked, because ensure needs a real setImmediate to let file operations go on.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setTimeout"] }));
afterEach(() => void vi.useRealTimers());

/** A Docker that can do nothing but what the test says: downloads and builds of this image take too long for one. */
async function ensure(
  answers: Record<string, (onLine: (line: string) => void) => { code?: number; stdout?: string }>,
  options: Partial<Parameters<typeof ensureBaseImage>[0]> = {},
) {
  const asked: string[] = [];
  // Commands start with --host and the endpoint, so these two are cut off before the keys of
  // answers are matched as prefixes. A command without an answer exits with 1 and an empty stderr,
  // which isCurrent takes as not current.
  const docker = (async (args, { onLine = () => {} } = {}) => {
    const command = args.slice(2).join(" ");
    asked.push(command);
    const answer = Object.entries(answers).find(([start]) => command.startsWith(start))?.[1](onLine);
    return { code: 1, stdout: "", stderr: "", truncated: false, ...answer };
  }) as DockerRunner;
  const states: ImageState[] = [];
  const stageDir = join(await temporaryFolder(), "build");
  const ensuring = ensureBaseImage({
    docker,
    endpoint: "unix:///docker.sock",
    dockerfile: DOCKERFILE,
    stageDir,
    build: true,
    onState: (state) => states.push(state),
    ...options,
  });
  let hasEnded = false;
  void ensuring.then(() => {
    hasEnded = true;
  });
  // The waits between builds begin behind the writing of files.
  while (!hasEnded) {
    // A round fires the faked timers, then gives the event loop a real turn in which file
    // operations can finish and the next timer can be set.
    await vi.runAllTimersAsync();
    await new Promise(setImmediate);
  }
  const labels = states.map((state) =>
    state.phase === "building" ? [state.progress.label, state.progress.step].filter(Boolean).join(" ") : state.phase,
  );
  return { isReady: await ensuring, asked, labels, last: states.at(-1), stageDir };
}

test("an image is known by what it was built from, comments apart", () => {
  expect(dockerfileSha(`# New.\n\n${DOCKERFILE.replaceAll("\n", "  \r\n")}`)).toBe(sha);
  // A syntax line looks like a comment but can change how Docker reads the file, so it counts, as
  // does a blank before an instruction.
  expect(dockerfileSha(`#syntax=x\n${DOCKERFILE}`)).not.toBe(sha);
  expect(dockerfileSha(DOCKERFILE.replace("RUN", " RUN"))).not.toBe(sha);
});

test("an image that is there is neither downloaded nor built", async () => {
  // One command in asked means that the inspect settled it, although a repository was there to
  // pull from.
  const current = await ensure({ "image inspect": () => ({ code: 0, stdout: `${sha}\n` }) }, { repository: "r" });
  expect([current.isReady, current.labels, current.asked.length]).toEqual([true, ["ready"], 1]);
});

test("a published image is downloaded, and used once it proves to be the right one", async () => {
  // Empty at first, so the image counts as earlier and the pull starts. The tag command sets it
  // for the inspect that follows; exit codes of 0 alone would not make the download count.
  let label = "";
  const download = await ensure(
    {
      "image inspect": () => ({ code: 0, stdout: label }),
      pull(onLine) {
        onLine("aaaaaaaaaaaa: Already exists");
        onLine("bbbbbbbbbbbb: Downloading");
        // A layer keeps its furthest state: this one stays at 2, so the label does not change and
        // nothing is told. Up to here one of two layers has arrived; with the next line both have,
        // and one is unpacked.
        onLine("aaaaaaaaaaaa: Downloading");
        onLine("bbbbbbbbbbbb: Download complete");
        onLine("bbbbbbbbbbbb: Pull complete");
        return { code: 0 };
      },
      tag() {
        label = sha;
        return { code: 0 };
      },
    },
    { repository: "registry/base", build: false },
  );
  expect(download.isReady).toBe(true);
  expect(download.labels).toEqual([
    "Downloading the sandbox image",
    "Unpacking the sandbox image (1 of 1 layers)",
    "Downloading the sandbox image (1 of 2 layers)",
    "Unpacking the sandbox image (1 of 2 layers)",
    "Unpacking the sandbox image (2 of 2 layers)",
    "ready",
  ]);
  expect((await ensure({}, { repository: "registry/base", build: false })).labels.at(-1)).toBe("unknown");
});

test("a build is tried three times and shows its steps", async () => {
  let builds = 0;
  const built = await ensure({
    build(onLine) {
      onLine("#4 [internal] load metadata for docker.io/library/ubuntu:24.04");
      onLine("#5 [stage-0 1/2] FROM docker.io/library/ubuntu:24.04");
      onLine("#6 [ 2/2] RUN apt-get update");
      onLine("#6 0.3 No network.");
      builds += 1;
      return { code: builds === 2 ? 0 : 1 };
    },
  });
  expect([built.isReady, builds]).toEqual([true, 2]);
  expect(await readFile(join(built.stageDir, "Dockerfile.l0-base"), "utf8")).toBe(DOCKERFILE);
  // The output line "#6 0.3 No network." begins no step and keeps the label before it, which gives
  // the fifth entry.
  expect(built.labels.slice(0, 5)).toEqual([
    "Preparing to build the base image",
    "Resolving Ubuntu base image",
    "Downloading Ubuntu 1/2",
    "Installing system packages 2/2",
    "Installing system packages 2/2",
  ]);

  builds = 10;
  const failed = await ensure({
    build(onLine) {
      onLine("No space.");
      return {};
    },
  });
  expect([failed.isReady, failed.last]).toEqual([
    false,
    { phase: "error", detail: "Base image build failed (exit 1) — No space." },
  ]);
});

test("a download is checked against what is published, and nothing is built where that can't be had", async () => {
  const dockerfile = `${DOCKERFILE}ARG TOOL_SHA256=\n`;
  const built = await ensure(
    { build: () => ({ code: 0 }) },
    { dockerfile, pins: async () => ({ TOOL_SHA256: "ab12" }) },
  );
  expect(built.asked.at(-1)).toContain("--build-arg TOOL_SHA256=ab12");
  // Without pins of its own this call falls back to publishedPins, which has no source for the
  // name and throws before a build can start. The retries end in an error that names the argument.
  const { asked, last } = await ensure({}, { dockerfile });
  expect(last).toMatchObject({ phase: "error", detail: expect.stringContaining("TOOL_SHA256") });
  expect(asked.some((command) => command.startsWith("build"))).toBe(false);
});

test("it is known where to look up all that the image's Dockerfile leaves open", async () => {
  const answers = vi.spyOn(globalThis, "fetch").mockImplementation(async (url) => {
    const names = ["fff-mcp-x86_64-unknown-linux-gnu", "fff-mcp-aarch64-unknown-linux-gnu"];
    const tag = String(url).split("/tags/v")[1];
    names.push(`code-server-${tag}-linux-amd64.tar.gz`, `code-server-${tag}-linux-arm64.tar.gz`);
    const assets = names.map((name) => ({ name, digest: `sha256:${"a".repeat(64)}` }));
    return new Response(tag ? JSON.stringify({ assets }) : `${"b".repeat(40)}\n`);
  });
  const pins = await publishedPins(L0_DOCKERFILE);
  answers.mockRestore();
  // publishedPins throws for a name it has no source for, so an open ARG added to the Dockerfile
  // needs an entry in SOURCES.
  expect(Object.keys(pins)).toEqual([...L0_DOCKERFILE.matchAll(/^ARG (\w+)=$/gm)].map(([, name]) => name));
});

describeWith("a Docker engine", "earlier versions of the image", () => {
  test("go once no container uses them, and images made from them stay", async () => {
    // beforeEach faked setTimeout for this test too, but the engine's work takes real time.
    vi.useRealTimers();
    const { docker, installationId, runner } = testDocker();
    const { endpoint } = await new DockerLocator(runner).read();
    const owned = ["--label", `${LABEL_INSTALLATION}=${installationId}`];
    /** An image without a name. */
    const untagged = async (...labels: string[]) => {
      // The random label makes the images differ; equal builds could share one ID and not be told
      // apart. Without a tag they are dangling, the kind that a prune without --all removes.
      const input = `FROM ${L0_BASE_IMAGE}\nLABEL ${L0_SHA_LABEL}=old made=${randomUUID()}\n`;
      const build = ["--host", endpoint, "build", "-q", ...labels, "-"];
      return (await runner(build, { input, env: { DOCKER_BUILDKIT: "1" } })).stdout.trim();
    };
    const used = await untagged();
    // The container is created but not started, and that is enough to keep its image.
    const container = docker("create", ...owned, used, "true");
    // The second one also carries the installation's label, so the label!= filter of the prune
    // spares it.
    const [old, project] = [await untagged(), await untagged(...owned)];
    const left = () => [old, used, project].map((id) => docker("image", "inspect", "-f", "found", id) === "found");
    // Docker does one such clean-up at a time, and declines others.
    const leftAfter = async () => {
      await removeOldBaseImages(runner, endpoint);
      return left();
    };
    await expect.poll(leftAfter).toEqual([false, true, true]);
    docker("rm", container);
    await expect.poll(leftAfter).toEqual([false, false, true]);
  });
});
