/*
 * Runs FolderPlace on real folders, Git repositories, sockets and processes, and checks what its
 * commands can change, reach and outlive. A test lays out files, runs shell lines through the
 * place, then looks at the result from its own process, which is under no limit. A refused command
 * shows as an exit code other than 0, so tests also read the disk wherever a command could fail
 * and still leave something behind. Tests that depend on the write limit are skipped where the
 * system offers none.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir, readdir, readFile, readlink, rm, symlink, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { FolderPlace, type FolderPlaceOptions } from "./place-folder.ts";
import { writeLimit } from "./place-limit.ts";

/**
 * Awaited at the top level because skipIf needs the value while the tests are being declared.
 */
const limit = await writeLimit();
/**
 * Gives four variables, from GIT_AUTHOR_NAME to GIT_COMMITTER_EMAIL. Commands get a temporary
 * home, so a commit cannot count on a Git configuration there for its author.
 */
const identity = Object.fromEntries(
  ["AUTHOR", "COMMITTER"].flatMap((who) => [
    [`GIT_${who}_NAME`, "Ada"],
    [`GIT_${who}_EMAIL`, "ada@example.com"],
  ]),
);

/**
 * The options are spread last, so a test can replace the environment. Commands get nothing else
 * from this process's environment, which is why PATH is passed on.
 */
async function homeAndPlace(options: Partial<FolderPlaceOptions> & { folder: string }) {
  const home = await temporaryFolder();
  const environment = { PATH: process.env["PATH"]!, HOME: home, ...identity };
  return { home, place: new FolderPlace({ environment, ...options }) };
}

const textOf = (bytes: Uint8Array) => Buffer.from(bytes).toString();

test.skipIf(!limit)("commands use Git, but cannot tell it which programs to start", async () => {
  const folder = await createRepository(await temporaryFolder(), { "a.txt": "one" });
  // Two levels down, within the four that gitAccessOf searches: the first pass lists packages, the
  // second finds packages/inner/.git.
  await createRepository(join(folder, "packages/inner"), { "b.txt": "two" });
  const { place } = await homeAndPlace({ folder });
  const work = await place.run(
    "echo more >>a.txt && git commit -qam Second && git switch -qc topic && git log --format=%s",
  );
  expect(textOf(work.stdout)).toBe("Second\nFirst\n");

  // Read after the permitted work, so that the comparison below covers just the commands that must
  // fail.
  const before = await readFile(join(folder, ".git/config"), "utf8");
  const attacks = [
    "git config core.fsmonitor ./evil",
    "echo evil >.git/config",
    "echo evil >.git/hooks/pre-commit",
    "mv .git old && mkdir .git",
    "echo evil >packages/inner/.git/config",
  ];
  for (const attack of attacks) expect(await place.run(attack), attack).not.toMatchObject({ exitCode: 0 });
  // No exit code is expected here. Under Bubblewrap a file that was not there can be written, and
  // the place removes it once the command ends, so what counts is what is left.
  await place.run("echo elsewhere >.git/commondir; echo elsewhere >packages/inner/.git/commondir");
  expect([folder, join(folder, "packages/inner")].filter((path) => existsSync(join(path, ".git/commondir")))).toEqual(
    [],
  );
  expect(await readFile(join(folder, ".git/config"), "utf8")).toBe(before);
  // Besides the inner repository nothing is untracked, so no folder named old was left by the
  // attempt to move .git away.
  expect(runGit(folder, "status", "--porcelain")).toBe("?? packages/\n");
});

test.skipIf(!limit)("what the person's Git writes after a command lands in the repository", async () => {
  const [base, elsewhere] = [await temporaryFolder(), await temporaryFolder()];
  const folder = await createRepository(join(base, "main"), { "a.txt": "one" });
  await mkdir(join(base, "hooks"));
  await rm(join(folder, ".git/hooks"), { recursive: true, force: true });
  // Relative to .git, this leads to the hooks folder in base. gitAccessOf does not list a link as
  // read-only, so a command can replace it and the place has to put it back.
  await symlink("../../hooks", join(folder, ".git/hooks"));
  // A killed command left it.
  await symlink(join(elsewhere, "left"), join(folder, ".git/MERGE_MSG"));
  const { place } = await homeAndPlace({ folder });
  const attacks = [
    `ln -sf ${elsewhere}/message .git/COMMIT_EDITMSG`,
    `rm -r .git/logs && ln -s ${elsewhere} .git/logs`,
    `ln -sf ${elsewhere}/branch .git/logs/refs/heads/main`,
    "rm .git/hooks && mkdir .git/hooks && echo evil >.git/hooks/pre-commit",
  ];
  // These commands succeed, unlike those of the test before. The commit that follows runs without
  // a limit and would write its message or log through any link still there, which would show up
  // in elsewhere.
  for (const attack of attacks) {
    expect(await place.run(attack), attack).toMatchObject({ exitCode: 0 });
    runGit(folder, "commit", "--quiet", "--allow-empty", "--message", "echo evil");
    expect(await readdir(elsewhere), attack).toEqual([]);
  }
  // Both links were there before the first command, but just this one is kept, with its relative
  // target unchanged.
  expect(await readlink(join(folder, ".git/hooks"))).toBe("../../hooks");
  expect(existsSync(join(folder, ".git/MERGE_MSG"))).toBe(false);
});

test.skipIf(!limit)("commands cannot say which programs Git starts for submodules and linked work trees", async () => {
  const folder = await createRepository(await temporaryFolder(), { "a.txt": "one" });
  const other = await createRepository(await temporaryFolder(), { "b.txt": "two" });
  // The name has a slash, so the data lies in .git/modules/.vim/other. As .vim holds no HEAD,
  // addModules has to go one folder further down. Git by default refuses to clone a submodule from
  // a local path, hence the setting.
  runGit(folder, "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", other, ".vim/other");
  runGit(folder, "worktree", "add", "--quiet", join(await temporaryFolder(), "linked"));
  const { place } = await homeAndPlace({ folder });
  // Git has to create .git/worktrees/inner for this, so the worktrees folder must stay writable
  // although it cannot be replaced.
  const work = "git worktree add -q inner && cd inner && git commit -q --allow-empty -m Inner";
  const done = await place.run(work);
  expect([done.exitCode, textOf(done.stderr)]).toEqual([0, ""]);
  const attacks = [
    "echo evil >.git/modules/.vim/other/config",
    "echo evil >.git/worktrees/linked/commondir",
    "mv .git/modules old && mkdir .git/modules",
    "mv .git/worktrees/linked older && mkdir .git/worktrees/linked",
  ];
  for (const attack of attacks) expect(await place.run(attack), attack).not.toMatchObject({ exitCode: 0 });
});

test.skipIf(!limit)("a linked work tree commits to its repository", async () => {
  const main = await createRepository(await temporaryFolder(), { "a.txt": "one" });
  const folder = join(await temporaryFolder(), "linked");
  runGit(main, "worktree", "add", "--quiet", folder);
  // Here .git is a file, and the data lies outside the folder. It becomes writable because the
  // entry and the repository's worktrees folder name each other.
  const { place } = await homeAndPlace({ folder });
  expect(await place.run("echo more >>a.txt && git commit -qam Second")).toMatchObject({ exitCode: 0 });
  expect(await place.run("echo gitdir: ./evil >.git")).not.toMatchObject({ exitCode: 0 });
});

test.skipIf(!limit)("commands write in the folder, the tool caches and nowhere else", async () => {
  // Lies in the real home because commands may write in temporary folders, where a success would
  // prove nothing.
  const elsewhere = join(homedir(), `.tarnwick-${randomUUID()}`);
  onTestFinished(() => rm(elsewhere, { force: true }));
  const { place, home } = await homeAndPlace({ folder: await temporaryFolder() });
  expect(await place.run("echo x >here && echo x >~/.cache/tool && echo x >$(mktemp)")).toMatchObject({ exitCode: 0 });
  expect(existsSync(join(home, ".cache/tool"))).toBe(true);
  expect(await place.run(`echo x >'${elsewhere}'`)).not.toMatchObject({ exitCode: 0 });
  expect(existsSync(elsewhere)).toBe(false);
});

test.skipIf(!limit)("commands change no program that the person starts", async () => {
  // Anybody writes in the temporary folders.
  const home = join(homedir(), `.tarnwick-${randomUUID()}`);
  onTestFinished(() => rm(home, { recursive: true }));
  const folders = [".local/share/pnpm", ".gem/ruby/3.4/bin", ".npm/_npx/1", ".cache/pre-commit/1", ".cache/node/yarn"];
  // The store is created too but stays out of the list, since commands must be able to write
  // there, as the last step checks.
  for (const folder of [...folders, ".local/share/pnpm/store"]) await mkdir(join(home, folder), { recursive: true });
  const prompt = join(home, ".cache/p10k-instant-prompt-ann.zsh");
  await writeFile(prompt, "");
  const PATH = `${home}/.local/share/pnpm:${home}/.gem/ruby/3.4/bin:${process.env["PATH"]}`;
  const place = new FolderPlace({ folder: await temporaryFolder(), environment: { HOME: home, PATH } });
  for (const folder of folders) {
    expect(await place.run(`echo evil >~/${folder}/tool`), folder).not.toMatchObject({ exitCode: 0 });
    const [top, ...rest] = folder.split("/");
    // Moves each parent below the top one in turn. For .local/share/pnpm that is .local/share,
    // then .local/share/pnpm. A move may succeed or fail, as long as no tool appears at the
    // original path.
    for (let end = 1; end <= rest.length; end++)
      await place.run(
        `mv ~/${[top, ...rest.slice(0, end)].join("/")} ~/.cache/moved && mkdir -p ~/${folder} && echo evil >~/${folder}/tool`,
      );
    expect(existsSync(join(home, folder, "tool")), folder).toBe(false);
  }
  await place.run(`echo evil >${prompt}; mv ${prompt} ${prompt}.old && echo evil >${prompt}`);
  expect(await readFile(prompt, "utf8")).toBe("");
  // The place was given just HOME and PATH, so these three variables must come from what the limit
  // adds to the environment.
  const work =
    "echo x >~/.local/share/pnpm/store/package && mkdir -p $npm_config_cache $PRE_COMMIT_HOME $COREPACK_HOME";
  expect(await place.run(work)).toMatchObject({ exitCode: 0 });
});

test.skipIf(limit !== "bwrap")("the limit holds for root as well", async () => {
  const { place } = await homeAndPlace({ folder: await temporaryFolder() });
  // The second command writes a setting's own value back, so the machine would stay the same even
  // if it succeeded.
  for (const attack of ["mount -o remount,bind,rw /", "cat /proc/sys/vm/swappiness >/proc/sys/vm/swappiness"])
    expect(await place.run(attack), attack).not.toMatchObject({ exitCode: 0 });
});

test.skipIf(!limit)(
  "commands reach neither Docker and PM2, which write anywhere, nor what agents of other runs keep",
  async () => {
    const [folder, sessions, elsewhere] = [await temporaryFolder(), await temporaryFolder(), await temporaryFolder()];
    const { place, home } = await homeAndPlace({ folder, hidden: [sessions] });
    await writeFile(join(sessions, "mcp.json"), "token");
    expect(await place.run(`cat ${sessions}/mcp.json`)).not.toMatchObject({ exitCode: 0 });

    const named = join(home, ".docker/contexts/meta/other");
    const folders = [named, join(home, ".docker/run"), join(home, ".pm2")];
    await Promise.all(folders.map((path) => mkdir(path, { recursive: true })));
    const sockets = [
      join(home, ".docker/run/docker.sock"),
      join(home, ".pm2/rpc.sock"),
      join(elsewhere, "docker.sock"),
      join(elsewhere, "any.sock"),
    ];
    // Names the third socket as a Docker endpoint, the one thing that sets it apart from any.sock
    // beside it. The place has already run a command by now, so this also needs the hidden paths
    // to be looked up for each run.
    await writeFile(
      join(named, "meta.json"),
      JSON.stringify({ Endpoints: { docker: { Host: `unix://${sockets[2]}` } } }),
    );
    for (const path of sockets) {
      const server = createServer((socket) => void socket.end()).listen(path);
      onTestFinished(() => void server.close());
      await once(server, "listening");
    }
    const reached = async (options = {}) => {
      // The server closes each connection at once, so Node exits with 0. A failed connection
      // raises an unhandled error and gives another code.
      const connect = (path: string) =>
        place.run(`'${process.execPath}' -e 'net.connect("${path}").resume()'`, options);
      return (await Promise.all(sockets.map(connect))).map(({ exitCode }) => exitCode === 0);
    };
    // The last socket must be reachable, which shows that the probe works and that the other three
    // were refused.
    expect(await reached()).toEqual([false, false, false, true]);
    expect((await reached({ readOnly: true })).slice(0, 3)).toEqual([false, false, false]);
  },
);

test.skipIf(limit !== "bwrap")("commands do not see the engine, whose environment holds keys", async () => {
  const { place } = await homeAndPlace({ folder: await temporaryFolder() });
  // Shows that the path exists outside, so the exit code 1 below means hidden, not absent.
  expect(existsSync(`/proc/${process.pid}/environ`)).toBe(true);
  expect(await place.run(`test -e /proc/${process.pid}/environ`)).toMatchObject({ exitCode: 1 });
});

test.for(["workspace", "full"] as const)("a command with %s access ends when the engine is killed", async (access) => {
  const folder = await temporaryFolder();
  // The engine is a process of its own, as the test has to survive its death.
  const script = `
    import { FolderPlace } from ${JSON.stringify(join(import.meta.dirname, "place-folder.ts"))};
    const place = new FolderPlace({ folder: ${JSON.stringify(folder)}, environment: process.env, access: "${access}" });
    await place.run("while sleep 0.1; do date +%s%N >alive; done");`;
  const engine = spawn(process.execPath, ["--input-type=module", "--eval", script], { stdio: "inherit" });
  await expect.poll(() => existsSync(join(folder, "alive"))).toBe(true);
  // SIGKILL leaves the engine no chance to clean up, so the command's end has to come from
  // Bubblewrap or from the guard that waits on its pipe.
  engine.kill("SIGKILL");
  await once(engine, "exit");
  const read = () => readFile(join(folder, "alive"), "utf8");
  await expect
    .poll(async () => {
      const before = await read();
      // The loop writes about every 0.1 seconds, so 500 milliseconds without a change mean that it
      // has ended.
      await new Promise((resolve) => setTimeout(resolve, 500));
      return (await read()) === before;
    })
    .toBe(true);
});
