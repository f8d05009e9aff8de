/*
 * Brings a thread's commits into a person's busy repository and to a remote, and checks along the
 * way that nothing else has changed. look takes a picture of the shop and of the repository in
 * lib; the test changes the expected picture by just the refs, files and index entries a step may
 * touch, and compares it with a new one. The steps build on each other: commit, merge, a refused
 * commit, a conflict, push and pull request. The second round does the same while the controller
 * is killed in between.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { DeliveryState, MergeResult, PullRequestResult, PushResult, RepoDeliveryState } from "#ipc/delivery.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { FakeGithub, githubProgram } from "#test/github-cli.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";
import { createRepository, runGit } from "#test/repository.ts";

const GITHUB = "https://github.com/ada/shop.git";

/** All that a person has in a repository: their files, and what Git knows of them. */
async function belongings(root: string) {
  const git = (...argv: string[]) => runGit(root, ...argv).split("\n");
  // Turns lines into a map by name: the part after the separator becomes the key. A line with a
  // hash, a space and refs/heads/main gives refs/heads/main as the key and the hash as its value.
  const byName = (lines: string[], separator: string) =>
    Object.fromEntries(lines.filter(Boolean).map((line) => line.split(separator).reverse() as [string, string]));
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  // Files of .git are left out because Git's own work changes them, and those of lib because look
  // examines that repository by itself.
  const names = entries
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(root.length + 1))
    .filter((name) => !/^(\.git|lib)\//.test(name));
  const files = await Promise.all(names.map(async (name) => [name, await readFile(join(root, name), "utf8")]));
  return {
    files: Object.fromEntries(files) as Record<string, string>,
    index: byName(git("ls-files", "--stage"), "\t"),
    status: git("status", "--porcelain", "--ignored"),
    head: git("symbolic-ref", "HEAD"),
    refs: byName(git("for-each-ref", "--format=%(objectname) %(refname)"), " "),
    stashes: git("stash", "list"),
    worktrees: git("worktree", "list", "--porcelain").filter((line) => line.startsWith("worktree")),
  };
}

/** A person in the middle of their own work on a shop, whose prices are a repository of their own. */
async function busyPerson(folder: string): Promise<{ remote: string }> {
  await createRepository(join(folder, "lib"), { "price.txt": "1\n" });
  await createRepository(folder, { ".gitignore": "lib/\n*.log\n", "hats.txt": "wool\n", "notes.txt": "1\n" });
  const remote = join(folder, "../remote.git");
  // Cloned before the branch, the stash and the edits are made, so the remote has none of them.
  runGit(folder, "clone", "--quiet", "--bare", ".", remote);
  runGit(folder, "remote", "add", "origin", GITHUB);
  runGit(folder, "config", `url.${remote}.insteadOf`, GITHUB);
  runGit(folder, "branch", "other");
  // notes.txt ends up with four contents: 1 in the commit, stashed in the stash, staged in the
  // index and edited on disk. The stash must come first, as it resets the file.
  await writeFile(join(folder, "notes.txt"), "stashed\n");
  runGit(folder, "stash");
  await writeFile(join(folder, "notes.txt"), "staged\n");
  runGit(folder, "add", "notes.txt");
  await writeFile(join(folder, "notes.txt"), "edited\n");
  await writeFile(join(folder, "debug.log"), "1\n");
  await writeFile(join(folder, "idea.txt"), "socks\n");
  return { remote };
}

describeWith(
  ["Codex and Claude Code", "a Docker engine"],
  "a thread's work comes home, and nothing else changes",
  () => {
    test.each([
      ["", false],
      [", although the controller is killed in the middle of each step", true],
    ])("for a person who is busy there%s", async (_, isKilled) => {
      const steps: ModelStep[] = [];
      const github = new FakeGithub();
      // Null lets commit messages be answered at once. Otherwise a request for one resolves the
      // promise and then hangs, which marks the moment to kill the controller.
      let untilAsked: PromiseWithResolvers<void> | null = null;
      const messages = () => {
        if (!untilAsked) return { text: "feat: sell more" };
        untilAsked.resolve();
        return { until: new Promise(() => {}) };
      };
      // Requests for a commit message are told apart by their words and take nothing from steps,
      // so the agent's answers stay in order.
      const shop = await controllerWithAgents(
        ({ body }) => (JSON.stringify(body).includes("Write one git commit message") ? messages() : steps.shift()),
        { variables: { PATH: `${await githubProgram(github)}:${process.env["PATH"]}` } },
      );
      const { dataDir, folder, projectId, server } = shop;
      // Replaced by each restart; the functions below and the cleanup read the variable when they
      // run, and so reach the current controller.
      let { controller } = shop;
      onTestFinished(async () => {
        await controller.kill();
        await removeContainersOf(dataDir);
      });
      const restart = async () => {
        await controller.kill();
        controller = await shop.start();
      };
      const { remote } = await busyPerson(folder);

      const threadId = randomUUID();
      const intent = { engineId: "api:custom-openai/scripted", mode: "implementing" };
      // Adds two answers: the tool use, then the closing text. step adds to the first, such as a
      // promise that holds it back.
      const work = (command: string, step: ModelStep = {}) =>
        steps.push({ ...step, tools: [{ tool: "Bash", input: { command } }] }, { text: "Done." });
      const repos = async () => {
        const state = await controller.request<DeliveryState>("deliveryState", { threadId });
        return (state as Extract<DeliveryState, { kind: "git" }>).repos as [RepoDeliveryState, RepoDeliveryState];
      };
      const shown = (state: object) => expect.poll(async () => (await repos())[0]).toMatchObject(state);
      /** Asks for something while a hook of the person's keeps it from its end, and once more after a restart. */
      const ask = async <Reply>(hook: string, operation: "deliveryMerge" | "deliveryPush", input: object) => {
        const request = () => controller.request<Reply>(operation, { threadId, ...input });
        if (!isKilled) return request();
        const [script, begun, goOn] = [
          join(folder, ".git/hooks", hook),
          // A hook can't write in the application's data.
          join(dataDir, "..", hook),
          join(dataDir, "..", `${hook}-on`),
        ];
        // The hook reports that it has begun and then waits, which holds Git in the middle of the
        // operation until the second file exists.
        const wait = `#!/bin/sh\ntouch ${begun}\nuntil [ -e ${goOn} ]; do sleep 0.1; done\n`;
        await writeFile(script, wait, { mode: 0o755 });
        // Set up before the kill, so the rejection already has a handler when the controller goes
        // down.
        const cutOff = expect(request()).rejects.toThrow("has ended");
        await expect.poll(() => existsSync(begun)).toBe(true);
        await restart();
        await cutOff;
        // The script is removed before the waiting hook is let go, so the second request isn't
        // held up by it.
        await rm(script);
        await writeFile(goOn, "");
        return request();
      };
      const look = async () => ({ shop: await belongings(folder), lib: await belongings(join(folder, "lib")) });
      // With a path given, Git commits that file alone and leaves the staged notes.txt staged. An
      // untracked file has to be added first.
      const commitOfTheirs = (path: string, content: string) => {
        runGit(folder, "commit", "--quiet", `--message=${content}`, "--", path);
      };
      const entry = (content: string) => {
        const file = join(dataDir, "../entry");
        // hash-object without its write option computes the hash and stores nothing, so the check
        // leaves the repository as it is. The result has the form that ls-files --stage gives
        // before the tab.
        return writeFile(file, content).then(() => `100644 ${runGit(folder, "hash-object", file).trim()} 0`);
      };

      // A run's work is committed when it ends.
      let expected = await look();
      work("echo felt >hats.txt; echo 2 >lib/price.txt");
      if (isKilled) untilAsked = Promise.withResolvers();
      const start = { threadId, projectId, place: "sandbox", intent: { ...intent, prompt: "Sell better hats" } };
      await controller.request("startThread", start);
      if (untilAsked) {
        await untilAsked.promise;
        // Cleared before the restart, so the new controller gets its commit message at once.
        untilAsked = null;
        await restart();
      }
      await expect.poll(async () => (await repos()).map(({ commits }) => commits.length)).toEqual([1, 1]);
      const [{ branch, tipSha }, lib] = await repos();
      const ref = `refs/heads/${branch}`;
      expected.shop.refs[ref] = tipSha!;
      expected.lib.refs[ref] = lib.tipSha!;
      expect(await look()).toEqual(expected);
      expect(runGit(folder, "log", "-1", "--format=%s", branch!)).toBe("feat: sell more\n");

      // Their branch moved on, without conflicts.
      await writeFile(join(folder, "idea.txt"), "warm socks\n");
      runGit(folder, "add", "idea.txt");
      commitOfTheirs("idea.txt", "Warm");
      expected = await look();
      // main has a commit that the thread's branch lacks, so this merge makes a commit of its own,
      // and Git runs pre-merge-commit for it.
      const merged = await ask<MergeResult>("pre-merge-commit", "deliveryMerge", { repoDir: "" });
      expect(merged).toMatchObject({ status: "merged", target: "main" });
      const landed = async (content: string) => {
        const [{ tipSha }] = await repos();
        expected.shop.refs[ref] = tipSha!;
        expected.shop.refs["refs/heads/main"] = tipSha!;
        expected.shop.files["hats.txt"] = content;
        expected.shop.index["hats.txt"] = await entry(content);
        expect(await look()).toEqual(expected);
      };
      await landed("felt\n");
      const inside = await controller.request("deliveryMerge", { threadId, repoDir: "lib" });
      // main of lib hasn't moved, so it simply takes over the thread's commit, with the same hash.
      expect(inside).toMatchObject({ status: "merged", sha: lib.tipSha });
      expected.lib.files["price.txt"] = "2\n";
      expected.lib.index["price.txt"] = await entry("2\n");
      expected.lib.refs["refs/heads/main"] = lib.tipSha!;
      expect(await look()).toEqual(expected);

      // The thread goes on from what they have committed since, and its agent hears of it.
      await writeFile(join(folder, "idea.txt"), "half price\n");
      commitOfTheirs("idea.txt", "Halve the price");

      // What their hook refuses is mended before it is committed.
      const hook = "#!/bin/sh\nif grep nylon hats.txt; then exit 1; fi\n";
      await writeFile(join(folder, ".git/hooks/pre-commit"), hook, { mode: 0o755 });
      // grep stops the command unless the thread has the person's new commit. nylon is then
      // refused by the hook, and the agent's next turn takes the second pair of answers and writes
      // silk.
      work("grep half idea.txt && echo nylon >hats.txt");
      work("echo silk >hats.txt");
      const prompt = (text: string) =>
        controller.request("submitRun", { runId: randomUUID(), threadId, intent: { ...intent, prompt: text } });
      await prompt("Sell the best hats");
      await shown({ commits: { length: 3 }, uncommitted: false });
      expect(JSON.stringify(server.prompts)).toContain("blocked by the pre-commit hook");
      expect(JSON.stringify(server.prompts)).toMatch(/New commits on main \(1\).{1,20}\w+ Halve the price/);

      // Their branch moved on again, and an agent resolves the conflict.
      await writeFile(join(folder, "hats.txt"), "straw\n");
      commitOfTheirs("hats.txt", "Straw");
      expected = await look();
      const resolved = Promise.withResolvers<void>();
      // Held back until the folder has been compared, which shows that nothing of theirs changes
      // while the agent resolves the conflict.
      work("echo silk and straw >hats.txt", { until: resolved.promise });
      const asked = server.prompts.length;
      const merging = await controller.request("deliveryMerge", { threadId, repoDir: "" });
      expect(merging).toMatchObject({ status: "resolving" });
      await expect.poll(() => server.prompts.length).toBeGreaterThan(asked);
      expect(await look()).toEqual(expected);
      if (isKilled) await restart();
      resolved.resolve();
      await shown({ merge: { state: "merged" } });
      await landed("silk and straw\n");

      // It goes to the remote, and so does what an agent commits later.
      const remoteTip = () => runGit(remote, "for-each-ref", "--format=%(objectname)", ref).trim();
      const pushed = await ask<{ results: PushResult[] }>("pre-push", "deliveryPush", { repoDirs: [""] });
      expect(pushed.results).toMatchObject([{ status: "pushed", sha: remoteTip() }]);
      // The remote-tracking ref is the one thing this push may add to their repository.
      expected.shop.refs[`refs/remotes/origin/${branch}`] = remoteTip();
      expect(await look()).toEqual(expected);
      const { results } = await controller.request<{ results: PullRequestResult[] }>("deliveryPullRequest", {
        threadId,
        repoDirs: [""],
      });
      expect(results).toMatchObject([{ status: "created", pullRequest: { baseBranch: "main", number: 1 } }]);
      const committed = { tool: "thread_commit", input: { subject: "feat: sell shirts" } };
      // The agent commits by its own tool, and the test asks for no further push; ahead must still
      // become false.
      steps.push({ tools: [{ tool: "Bash", input: { command: "echo cotton >shirts.txt" } }] }, { tools: [committed] });
      await prompt("Sell shirts");
      await shown({ merge: { state: "ready", paths: ["shirts.txt"] }, remote: { ahead: false } });
      const tip = remoteTip();
      expect(tip).toBe((await repos())[0].tipSha);
      expect(runGit(folder, "log", "-1", "--format=%s", tip)).toBe("feat: sell shirts\n");
      expected.shop.refs[ref] = tip;
      expected.shop.refs[`refs/remotes/origin/${branch}`] = tip;
      // main and the folder's files stay as they were, since shirts.txt is ready to merge but not
      // merged.
      expect(await look()).toEqual(expected);
    });
  },
);
