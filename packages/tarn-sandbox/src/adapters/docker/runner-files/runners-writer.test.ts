/*
 * Runs the generated scripts in real containers and looks at the outcome from inside, through the
 * shells a person would use. The project has two repositories, planned once and shared by the
 * tests. Each test starts a container of its own, prepares folders with `run`, writes the runners
 * with `write`, and reads files or output back with `run`. Several tests write more than once,
 * because what a later write keeps, replaces or takes away depends on what the container already
 * holds.
 */
import { expect, test } from "vitest";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { parseAppsYaml } from "../../../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../../../definition/plan/environment-plan.ts";
import { L0_BASE_IMAGE } from "../../../images/base/base-image.ts";
import { LABEL_INSTALLATION } from "../names.ts";
import { DockerLocator } from "../workspace/location.ts";
import { type ContainerRunnerInput, containerRunnerFiles } from "./container-runner-files.ts";
import { appRunnersWriter } from "./runners-writer.ts";

/**
 * Quotes, a dollar sign and backticks stand in a value and in a folder name, so a place that
 * forgets to quote shows up as a wrong output. An app called "git" shares its name with a real
 * program.
 */
const WEB = `
env: {REGION: "north 'n' $HOME"}
services: {db: {image: postgres, connection_env: {DATABASE_URL: "postgres://db/shop?ssl=1"}}}
apps:
  web: {port: 3000}
  git: {dir_path: "it's \`id\`"}`;

const { shells } = environmentPlan([
  { dir: "app-web", config: parseAppsYaml(WEB) },
  { dir: "api", config: parseAppsYaml("apps: {api: {}}") },
]);

async function withContainer(...options: string[]) {
  const { docker, installationId, runner } = testDocker();
  const { endpoint } = await new DockerLocator(runner).read();
  const label = `${LABEL_INSTALLATION}=${installationId}`;
  const container = docker("run", "-d", "--init", "--label", label, ...options, L0_BASE_IMAGE, "sleep", "infinity");
  const write = appRunnersWriter(runner);
  return {
    // The baseline is an empty set here, not null: with null, containerRunnerFiles would make no
    // dotenv files at all. Whatever a test passes replaces these defaults.
    write(input: Partial<ContainerRunnerInput> = {}, scrub: string[] = [], unknown?: true) {
      const files = { shells, secrets: {}, managed: {}, notices: [], baseline: new Set<string>(), ...input };
      return write({ container, endpoint }, { ...containerRunnerFiles(files), scrub, ...(unknown && { unknown }) });
    },
    /** The lines of a shell's output, its errors, and its exit code unless it is 0. */
    async run(command: string, ...shell: string[]) {
      const login = shell.length > 0 ? shell : ["bash", "-lc"];
      const { code, stdout, stderr } = await runner(["--host", endpoint, "exec", container, ...login, command]);
      // The exit code is glued on after the output, so it is a line of its own just when the
      // output ends in a newline. Output of "a\n" with code 2 gives "a" and "2".
      return (stdout + stderr + (code || "")).trimEnd().split("\n");
    },
  };
}

describeWith("a Docker engine", "the runners of a container", () => {
  test("let every shell run any command as an app's own", async () => {
    const { run, write } = await withContainer();
    await run(`mkdir -p "/workspace/app-web/it's \\\`id\\\`" /workspace/{app-web,api}/bin
      for repo in app-web api; do
        printf '#!/bin/sh\\necho %s\\n' $repo >/workspace/$repo/bin/rails
        chmod +x /workspace/$repo/bin/rails
      done`);
    const notice = 'it\'s "quoted" $(touch /ran) `touch /ran`';
    // A real newline, a command substitution, and a backslash followed by the letter n, which must
    // not turn into a second newline.
    const KEY = "'7f3a91c2'\n$(touch /ran)\n\\n";
    await write({ secrets: { web: { KEY } }, managed: { git: { REGION: "managed" } }, notices: [notice] });

    // The file app-web.sh found by the search is that of the app "web"; the repository "app-web"
    // has repo-app-web.sh, which holds no saved secret. The name "api" belongs to both an app and
    // a repository, yet is listed once. KEY is saved for web alone, so the runner of git prints
    // nothing for it.
    const outputs: Record<string, string[]> = {
      "tarn-run web node -p 'JSON.stringify(process.env.KEY)'": [JSON.stringify(KEY)],
      "tarn-run web sh -c 'rails; echo $REGION $PORT'": ["app-web", "north 'n' $HOME 3000"],
      "tarn-run git sh -c 'pwd; echo $REGION ${KEY-}'": ["/workspace/app-web/it's `id`", "managed"],
      "tarn-run app-web sh -c 'echo $REGION $DATABASE_URL${PORT-}'": ["north 'n' $HOME postgres://db/shop?ssl=1"],
      "tarn-run": ["usage: tarn-run <app-or-repo> [command…]", "available: web git api app-web", "2"],
      // In memory, and where the app's own programs look for it.
      "grep -rl 7f3a91c2 /dev/shm /etc /opt /root /run /tmp /var /workspace | sort | sed 's/[0-9a-f]\\{32\\}/*/'": [
        "/dev/shm/tarn-runners/env/app-web.sh",
        "/dev/shm/tarn-runners/env/dotenv-secrets/*.env",
        "/workspace/app-web/.env",
      ],
    };
    for (const [command, output] of Object.entries(outputs)) expect(await run(command), command).toEqual(output);

    // A bare `rails` has to follow the current folder, also on the way back to one visited before.
    // At the root, `git` must be the real program and not the runner of the app with that name.
    const moves =
      "cd /workspace/app-web && rails && cd ../api && rails && cd ../app-web && rails && cd / && git version";
    for (const shell of ["bash", "sh", "zsh"])
      expect(await run(moves, shell, "-lc"), shell).toEqual([
        "app-web",
        "api",
        "app-web",
        expect.stringMatching(/^git/),
      ]);
    const hint = [expect.stringMatching(/ apps: web, git, api \| repos: app-web, api\.$/), `tarn: ${notice}`];
    for (const shell of ["bash", "zsh"])
      expect(await run("ls /ran", shell, "-lic"), shell).toEqual(expect.arrayContaining(hint));
    // The missing /ran proves that neither the notice nor KEY was ever run as a command. With its
    // folder removed, a runner stops with 1 instead of running the command somewhere else.
    expect(await run("ls /ran; rm -r /workspace/api; tarn-run api true")).toEqual([
      expect.stringContaining("No such file"),
      "tarn: /workspace/api not found",
      "1",
    ]);
  });

  test("leave a project's own dotenv files alone, and take saved secrets out of the others", async () => {
    const { run, write } = await withContainer();
    // The project's .env is a link to a file outside the workspace, so writing through it would
    // change /own, which is read again below.
    await run("mkdir -p /workspace/{app-web,api}; echo OWN=1 >/own; ln -s /own /workspace/api/.env");
    const input = {
      secrets: { web: { KEY: "a'b", TOKEN: "t" }, api: { KEY: "x" } },
      baseline: new Set(["app-web/.env.test.local"]),
    };
    expect(await write(input)).toEqual({ kept: ["api/.env"], failed: [] });
    const [inode, ...files] = await run("cd /workspace/app-web; stat -c %i .env; stat -c '%a %n' .env*; cat /own");
    expect(files).toEqual(["600 .env", "600 .env.development.local", "OWN=1"]);
    // Development servers start again when the file changes.
    await write(input);
    expect(await run("stat -c %i /workspace/app-web/.env")).toEqual([inode]);

    // This matches the header with the secrets' names too, since KEY and TOKEN stand in it.
    const secrets = "grep -hE 'KEY|TOKEN' /workspace/app-web/.env*";
    const names = "# tarn-secret-names: KEY,TOKEN";
    const helper = "/run/tarn/runners/bin/tarn-app-secrets";
    expect(await run(secrets)).toEqual([names, `KEY="a'b"`, "TOKEN='t'"]);
    // Stripping takes the values and leaves the header. The folder whose .env is the project's own
    // passes without a word or an error.
    expect(await run(`${helper} strip api; ${helper} strip app-web; ${secrets}`)).toEqual([names]);
    expect(await run(`${helper} apply app-web; ${secrets}`)).toEqual([names, `KEY="a'b"`, "TOKEN='t'"]);

    const remaining = { ...shells, apps: shells.apps.filter(({ name }) => name === "api") };
    // "api" holds a file that was not generated and "gone" does not exist; neither counts as
    // scrubbed. In app-web the secrets and their header go, while PORT stays.
    const scrubbed = await write({ shells: remaining }, ["app-web", "api", "gone"]);
    expect(scrubbed).toEqual({ kept: ["api/.env"], failed: [], scrubbed: ["app-web/.env"] });
    expect(await run(`${secrets}; ls /dev/shm/tarn-runners/env; grep PORT /workspace/app-web/.env`)).toEqual([
      "_shared.sh",
      "app-api.sh",
      "dotenv-secrets",
      "repo-api.sh",
      "repo-app-web.sh",
      "PORT='3000'",
    ]);
  });

  test("are out of the way of a setup that makes a dotenv file from an example", async () => {
    const { run, write } = await withContainer();
    await run("mkdir -p /workspace/app-web && echo APP_KEY=x >/workspace/app-web/.env.example");
    const input = { secrets: { web: { KEY: "k" } } };
    await write(input);
    const helper = "/run/tarn/runners/bin/tarn-app-secrets";
    const look = "cd /workspace/app-web; grep -h KEY= .env .env.example | sort -u";
    const around = (setup: string) =>
      `cd /workspace/app-web; ${helper} strip app-web; ${setup}; ${helper} apply app-web`;
    // While the setup runs there is no .env at all, hence the error from `ls`. Applying afterwards
    // brings it back with its secret.
    expect(await run(`${around("ls .env")} ; ${look}`)).toEqual(
      expect.arrayContaining(["APP_KEY=x", "KEY='k'", expect.stringContaining("No such file")]),
    );
    // The setup finds no .env and copies the example. From then on that file is the project's own:
    // `apply` leaves it, and the next write reports it as kept although the baseline does not list
    // it.
    expect(await run(`${around("test -f .env || cp .env.example .env")}; cat .env`)).toEqual(["APP_KEY=x"]);
    expect(await write(input)).toMatchObject({ kept: ["app-web/.env"] });

    // One that was killed amid its setup gets it back with the next write.
    await run(`rm /workspace/app-web/.env`);
    await write(input);
    // No `show` follows, which is the state a killed setup leaves behind.
    await run(`${helper} hide /workspace/app-web; true`);
    await write(input);
    expect(await run(look)).toEqual(["APP_KEY=x", "KEY='k'"]);
  });

  test("keep the values that can't be read now, beside those that changed", async () => {
    const { run, write } = await withContainer();
    await run("mkdir -p /workspace/app-web");
    // The second line of KEY looks like an assignment, so it would be taken for a variable "b" if
    // the value were stored over two lines.
    await write({ secrets: { web: { KEY: "a\nb=c'd", TOKEN: "t" } } });
    const look =
      "cat /workspace/app-web/.env; stat -c %i /workspace/app-web/.env; tarn-run web sh -c 'echo \"$KEY $TOKEN $PORT\"'";
    const before = await run(look);
    expect(before).toEqual(expect.arrayContaining(["a", "b=c'd t 3000"]));
    // No secrets are given, but they are marked as unknown rather than as none. The file keeps its
    // content and even its inode.
    await write({}, [], true);
    expect(await run(look)).toEqual(before);

    const moved = shells.apps.map((app) => (app.name === "web" ? { ...app, env: { PORT: "4000", NEW: "1" } } : app));
    await write({ shells: { ...shells, apps: moved } }, [], true);
    expect(await run("tarn-run web sh -c 'echo \"$KEY $TOKEN $PORT $NEW\"'")).toEqual(["a", "b=c'd t 4000 1"]);
    // The five lines are the header with the names, KEY, TOKEN, PORT and NEW, so nothing was
    // doubled when old and new values were joined.
    expect(await run("grep -cE 'KEY|TOKEN|4000|NEW' /workspace/app-web/.env")).toEqual(["5"]);
  });

  test("are written nowhere when the container has no memory for them", async () => {
    const { run, write } = await withContainer("--ipc=none");
    await expect(write()).rejects.toThrow("the container has no /dev/shm tmpfs");
    // `ls` exits with 2 for a path that is missing: the scripts were not written either.
    expect(await run("ls /run/tarn")).toContain("2");
  });
});
