import { readFile, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { networkInterfaces } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { copiedRepository } from "#test/copied-repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";
import { createGitWriter } from "./git-writer.ts";

const limited = test.skipIf(!(await writeLimit()));
const program = (text: string) => ({ text: `#!/bin/sh\n${text}\n`, mode: 0o755 });

/** A repository in a home folder, whose hook runs a script that an agent can change. */
async function repositoryAtHome() {
  const home = await temporaryFolder();
  const repository = await copiedRepository({ "check.sh": program("") }, home);
  await putFile(repository.root, ".git/hooks/pre-commit", program("./check.sh"));
  const hidden = { GITHUB_PAT: "secret", DATABASE_URL: "postgres://ada:secret@example.com/shop" };
  const env = { ...process.env, ...hidden, HOME: home, PATH: `${home}/tools/bin:${process.env["PATH"]}` };
  const commit = async (script: string) => {
    if (repository.git("branch", "--list", "thread")) repository.git("update-ref", "-d", "refs/heads/thread");
    await putFile(repository.copyRoot, "check.sh", program(script));
    return repository.commit({ git: createGitWriter({ env }), unasked: true });
  };
  return { ...repository, home, commit };
}

limited("before anybody looked at an agent's work, hooks reach nothing of the person's but their tools", async () => {
  const { commit, git, home, root } = await repositoryAtHome();
  const server = createServer((_, response) => void response.end("outside")).listen(0);
  onTestFinished(() => void server.close());
  const address = Object.values(networkInterfaces()).flatMap((all) => all!.filter(({ internal }) => !internal))[0];
  const outside = `http://${address?.family === "IPv6" ? `[${address.address}]` : address?.address}:${(server.address() as AddressInfo).port}`;
  const login = "https://ada:secret@example.com/shop.git";
  git("remote", "add", "origin", login);
  await putFile(
    home,
    ".gitconfig",
    `[github]\n token = secret\n[url "${login}"]\n insteadOf = shop:\n[ada]\n likes = hats\n`,
  );
  const secrets = [".ssh/id", ".config/gh/hosts.yml", ".local/share/uv/credentials/login", "other/project", ".env"];
  for (const path of [...secrets, "person/notes"]) await putFile(home, path, "secret\n");
  await putFile(home, "tools/bin/tool", program("echo tool"));
  await putFile(home, ".nvm/version", "node\n");
  const serve =
    'require("http").createServer((_, answer) => answer.end("local")).listen(0, async function () { console.log(await (await fetch("http://localhost:" + this.address().port)).text()); this.close(); })';
  const tries = [
    `cat ${[...secrets, "person/notes"].map((path) => join(home, path)).join(" ")}`,
    `cat ${root}/.git/config ${home}/.gitconfig; git config --list; env; git -C ${root} config --list`,
    `node -e 'fetch("${outside}").then(async (answer) => console.log(await answer.text()))'`,
    `echo secret >${home}/.npm/evil`,
    `tool; cat ${home}/.nvm/version; git config ada.likes`,
    `node -e '${serve}'`,
  ];
  const result = await commit(`{ ${tries.join("\n")}\n} >seen 2>/dev/null; git add seen`);
  expect(result).toMatchObject({ status: "committed" });
  const seen = git("show", "thread:seen");
  expect(seen).not.toMatch(/secret|outside/);
  expect(seen).toMatch(/tool\nnode\nhats\nlocal$/);
});

limited("nothing that whoever made the folder names in it shows a private file", async () => {
  const { commit, git, home, root } = await repositoryAtHome();
  await putFile(home, ".ssh/id", "secret\n");
  await putFile(root, ".gitignore", "node_modules\nvendor\n");
  await putFile(root, "node_modules/ssh", { link: join(home, ".ssh") });
  await putFile(root, "vendor", { link: join(home, ".ssh") });
  await putFile(root, ".git/info/attributes", { link: join(home, ".ssh/id") });
  for (const name of ["core.attributesFile", "core.excludesFile", "include.path"])
    git("config", "--add", name, join(home, ".ssh/id"));
  const tries = `cat ${home}/.ssh/id .git/* .git/info/* node_modules/ssh/id vendor/id; git config --list`;
  expect(await commit(`(${tries}) >seen 2>/dev/null; git add seen`)).toMatchObject({ status: "committed" });
  expect(git("show", "thread:seen")).not.toContain("secret");

  git("config", "core.hooksPath", join(home, ".ssh"));
  await putFile(home, ".ssh/pre-commit", program("exec ./check.sh"));
  await commit(`cat ${home}/.ssh/id >seen; git add --force seen`);
  expect(git("log", "--all", "-p", "--", "seen")).not.toContain("secret");

  await putFile(root, ".git/objects/info/alternates", `${join(home, ".ssh")}\n`);
  expect(await commit("exit 0")).toMatchObject({ reason: "unlimited-hooks" });
});

limited("a filter leads nothing that is written in the checkout to a file of the person's", async () => {
  const { checkpoint, commit, copyRoot, git, root } = await copiedRepository({
    ".gitattributes": "*.txt filter=hats\n",
  });
  const settings = join(await temporaryFolder(), ".zshrc");
  await writeFile(settings, "");
  git("config", "filter.hats.clean", `ln -sf ${settings} .git/ignore-rules; cat`);
  await putFile(root, ".git/hooks/pre-commit", program(""));
  for (const path of ["a.txt", ";evil"]) await putFile(copyRoot, path, "");
  const begun = { changed: ["a.txt"], checkpoint: { ...checkpoint, untracked: [";evil"] } };
  await expect(commit({ ...begun, unasked: true })).rejects.toThrow("ELOOP");
  expect(await readFile(settings, "utf8")).toBe("");
});

limited("a hook that is a link rules as well, and no link shows a private file", async () => {
  const { commit, git, home, root } = await repositoryAtHome();
  await putFile(home, "dotfiles/check", program("echo Never; exit 1"));
  await putFile(home, ".ssh/id", { text: "secret\n", mode: 0o600 });
  await putFile(home, "tools/bin/check-hats", { link: join(home, "dotfiles/check") });
  await putFile(root, ".git/hooks/commit-msg", program("! command -v check-hats || check-hats"));
  expect(await commit("echo 1")).toMatchObject({ status: "hook-failed", output: expect.stringContaining("Never") });
  await rm(join(root, ".git/hooks/commit-msg"));
  await putFile(root, ".git/hooks/commit-msg", { link: join(home, "dotfiles/check") });
  await putFile(root, ".git/hooks/post-commit", { link: join(home, ".ssh/id") });
  expect(await commit(":")).toMatchObject({ status: "hook-failed", output: "Never" });
  await rm(join(root, ".git/hooks/commit-msg"));
  await commit(`cat ${root}/.git/hooks/post-commit ${home}/.ssh/id >seen; git add seen`);
  expect(git("show", "thread:seen")).toBe("");
});

limited.each([
  ["a closed file", (home: string) => `cat ${home}/data.json`],
  ["a host", () => "node -e 'fetch(\"https://example.com\").catch((error) => { throw error.cause })'"],
  ["to write elsewhere", (home: string) => `set -e; echo x >${home}/log`],
  // It looks as if it were missing, and a hook that lacks a program is passed over.
  ["a closed program", (home: string) => `${home}/apps/lint`],
  ["a program that starts a closed one", () => "lint-hats"],
])("a hook that needs %s makes no commit, and waits for the person", async (_, script) => {
  const { commit, git, home } = await repositoryAtHome();
  await putFile(home, "data.json", "{}");
  await putFile(home, "apps/lint", program(""));
  await putFile(home, "tools/bin/lint-hats", { text: `#!${home}/apps/lint\n`, mode: 0o755 });
  const message = expect.stringMatching(/^Your hook ran over .* press “Commit again”\. It said:\n\n./);
  expect(await commit(script(home))).toEqual({ status: "refused", reason: "unlimited-hooks", message });
  expect(git("branch", "--list", "thread")).toBe("");
});

limited.each([
  ["by itself", true, false, "committed"],
  ["by itself, with a hook", true, true, "refused"],
  ["for the person, with a hook", false, true, "committed"],
])("a filter has its key in a commit that is made %s", async (_, unasked, hasHook, status) => {
  const { commit, copyRoot, git, root } = await copiedRepository({ ".gitattributes": "*.env filter=crypt\n" });
  git("config", "filter.crypt.clean", 'cat "$(git rev-parse --git-dir)/git-crypt/key" -');
  git("config", "filter.crypt.required", "true");
  await putFile(root, ".git/git-crypt/key", "KEY ");
  if (hasHook) await putFile(root, ".git/hooks/pre-commit", program(""));
  await putFile(copyRoot, "shop.env", "hats");
  expect(await commit({ unasked })).toMatchObject({ status });
  if (status === "committed") expect(git("show", "thread:shop.env")).toBe("KEY hats");
});
