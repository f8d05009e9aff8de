/*
 * Runs small repository setups in real Docker builds and compares what the image holds with what
 * its facts tell. The helper writes a project copy, calls buildDepsStage and gives back ways to
 * look into the image: a shell command in a fresh container, and the parsed facts with the changes
 * that were left out. The tests for the engine rest on it, while the last one checks the text of a
 * rendered Dockerfile and needs no engine.
 */
import { hash, randomUUID } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { excludedFromImage } from "#shared/sandbox/excluded-from-image.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { DockerLocator } from "../../adapters/docker/workspace/location.ts";
import { sandboxFile } from "../../sandbox-file.ts";
import { L0_BASE_IMAGE } from "../base/base-image.ts";
import { SandboxTiers } from "../tiers/sandbox-tiers.ts";
import { renderL2DepsDockerfile } from "./deps-dockerfile.ts";
import { depsStepLeftOut, parseDepsFacts } from "./deps-facts.ts";
import { buildDepsStage } from "./deps-stage.ts";

/**
 * Each file's content is its own path, and the hashes below rely on that. The names bring in a
 * space, a nested folder and an env file.
 */
const FILES = ["apps.yml", "a b.txt", "src/changed", "src/same", "src/gone", ".env.production", "lib/lib.rb"];
/**
 * Made as folders in the first setup. The expectations split them with excludedFromImage, so the
 * list needs no change when that rule does.
 */
const NAMES = [".git", ".SSH", ".netrc", "id_rsa", "id_rsa.pub", ".env", ".env.a", ".env.example", ".envrc", "x.env"];

/** Builds the images in which these setups ran, by the folders of their repositories. */
async function withStage(setups: Record<string, string[]>) {
  const { docker, installationId, runner } = testDocker();
  const folder = await temporaryFolder();
  const dir = join(folder, "build");
  for (const path of FILES) {
    await mkdir(dirname(join(dir, "files", path)), { recursive: true });
    await writeFile(join(dir, "files", path), path);
  }
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const tiers = new SandboxTiers({
    docker: runner,
    installationId,
    recencyFile: join(folder, "recency.json"),
    projectExists: () => true,
    onProgress() {},
    log,
  });
  // Equal to the hash of what was just written, so a file counts as changed only when a setup
  // gives it other bytes.
  const hashes = new Map(FILES.map((path) => [path, hash("sha256", path)]));
  // The key "." stands for the root, which a plan writes as null. The apostrophe in the variable
  // shows whether quoting holds on its way into the script.
  const repos = Object.entries(setups).map(([name, setup]) => ({
    dir: name === "." ? null : name,
    setup,
    env: { HAT: `it's ${name}` },
  }));
  const tag = await buildDepsStage({
    tiers,
    location: await new DockerLocator(runner).read(),
    log,
    report() {},
    projectId: randomUUID(),
    key: "0123456789abcdef",
    l1Tag: L0_BASE_IMAGE,
    dir,
    projectFiles: FILES,
    hashes,
    envFingerprint: "",
    plan: { repos },
    parallel: false,
  });
  return {
    dir,
    lines,
    tag,
    // Needs a tag, so it must not be called where the stage gave null.
    run: (script: string) => docker("run", "--rm", tag!, "bash", "-c", script),
    async leftOut(runner: string) {
      const facts = parseDepsFacts(docker("run", "--rm", tag!, "bash", "-c", sandboxFile("images/bake/deps-facts.sh")));
      return { done: [...facts.done], leftOut: await depsStepLeftOut(facts.steps.get(runner)!, FILES, hashes) };
    },
  };
}

describeWith("a Docker engine", "a setup that runs in a build", () => {
  test("leaves what it made in the image and tells what it changed, whatever the names", async () => {
    // The commands of one setup share a shell: after "cd made" the next ones work in that folder
    // until "cd ..". The bare cat ends only if its input does, and the endless loop at the end
    // must not keep the step from finishing. The second setup runs after the first and works on
    // its files.
    const { dir, leftOut, run } = await withStage({
      ".": [
        "cat; mkdir made; cd made",
        "touch -- -x 'a b' $'new\\nline' \"$HAT\"; ln -s /nowhere link",
        `mkdir ${NAMES.join(" ")}`,
        "cd ..; echo more >>src/changed; cp src/same new; mv new src/same; rm src/gone",
        "echo secret >.env; echo again >>.env.production; mkdir -p node_modules/a/.git .git/objects; touch .git/config",
        "(while true; do date >made/date; done) &",
      ],
      lib: [
        "rm -r ../made/-x; test -e '../made/a b'; echo lib >made",
        'test -z "$LC_ALL" && test "$HAT" = "it\'s lib"',
      ],
    });
    // Separated by null characters, because one of the names contains a line break.
    const made = run("cd /opt/tarn/l2/workspace && find . -mindepth 1 -printf '%P\\0' | sort -z").split("\0");
    // "-x" is missing because the setup of lib removed it again, and "it's ." is the root's value
    // of HAT.
    const inMade = ["a b", "date", "it's .", "link", "new\nline", ...NAMES.filter((name) => !excludedFromImage(name))];
    const expected = [
      "lib",
      "lib/made",
      "made",
      "node_modules",
      "node_modules/a",
      ...inMade.map((name) => `made/${name}`),
    ];
    expect(made.filter(Boolean).sort()).toEqual(expected.sort());
    // The outputs are kept in their own folder, and the workspace itself stays empty in the image.
    expect(run("ls -A /workspace")).toBe("");
    const { done, leftOut: changed } = await leftOut("__root__");
    const secrets = NAMES.filter((name) => excludedFromImage(name) && name !== ".git").map((name) => `made/${name}`);
    // src/same is not among them: it was replaced by a copy with the same bytes. The changed and
    // the removed file are, and so are the env files and the excluded names.
    expect([done, changed.sort()]).toEqual([
      [".", "lib"],
      [".env", ".env.production", ".git/config", ...secrets, "src/changed", "src/gone"].sort(),
    ]);
    // lib made one new file, which the image carries, and removed one that the root's setup had
    // made, so nothing is left out.
    expect((await leftOut("lib")).leftOut).toEqual([]);
    // The word stands in a command of the root's setup, so this shows that the script's text did
    // not get into the Dockerfile.
    expect(await readFile(join(dir, "deps.Dockerfile"), "utf8")).not.toContain("nowhere");
  });

  test("is put off when it fails, and so is one that no build can take", async () => {
    const { leftOut, lines, run } = await withStage({ ".": ["echo half >half; exit 3"] });
    // The build still gives an image when a setup exits with 3. The repository is not marked as
    // done, yet the file written before the exit is kept.
    expect([await leftOut("__root__"), run("cat /opt/tarn/l2/workspace/half")]).toEqual([
      { done: [], leftOut: [] },
      "half",
    ]);
    // The one line is the announcement of the build; the failed setup adds none.
    expect(lines).toHaveLength(1);
    // 600,000 characters are more than the 512,000 bytes allowed for one script, so the stage
    // gives null before it builds.
    const large = await withStage({ ".": [`echo ${"x".repeat(600_000)}`] });
    expect([large.tag, large.lines.join()]).toEqual([null, expect.stringContaining("too large")]);
  });
});

test("setups beside each other are merged in their order", () => {
  const steps = ["api", "lib"].map((dir) => ({ dir, cacheKey: dir }));
  const parallel = renderL2DepsDockerfile("l1", steps, { parallel: true });
  // Copies follow the order of the steps, so where two setups wrote the same file, the one from
  // lib lands on top of the one from api.
  expect(parallel.match(/^(?:FROM|COPY).*/gm)).toEqual([
    "FROM l1 AS tarn-l2-base",
    "FROM tarn-l2-base AS tarn-l2-repo-0",
    "FROM tarn-l2-base AS tarn-l2-repo-1",
    "FROM tarn-l2-base",
    "COPY --link --from=tarn-l2-repo-0 /opt/tarn/l2/workspace/ /opt/tarn/l2/workspace/",
    "COPY --link --from=tarn-l2-repo-1 /opt/tarn/l2/workspace/ /opt/tarn/l2/workspace/",
    "COPY --link --from=tarn-l2-repo-0 /opt/tarn-l2-changes/root/ /",
    "COPY --link --from=tarn-l2-repo-1 /opt/tarn-l2-changes/root/ /",
  ]);
  // A single step has nothing to be merged with, so the layered form is used although parallel is
  // asked for.
  expect(renderL2DepsDockerfile("l1", steps.slice(1), { parallel: true })).not.toContain("COPY");
});
