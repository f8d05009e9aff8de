/*
 * Drives the environment config and secret routes end to end, over a temporary folder and a served
 * thread with a stubbed sandbox and image builder. `shop` lays out two repositories and returns
 * the calls of one agent, and `another` adds an agent on a further run with a workspace of its
 * own. What needs the person's consent takes three steps in order: a first call that returns a
 * question, `answer`, which writes question and answer into the run's events, and the same call
 * again, which then goes through or is turned down.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { servedThread } from "#test/served-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { localEnvironmentDivergence } from "./environment-divergence.ts";
import type { ThreadSandbox } from "./thread-sandbox.ts";

type Ask = { prompt: string; questions: [{ question: string; options: [{ label: string }, { label: string }] }] };
/**
 * The empty object for the second option is needed, since `toMatchObject` compares arrays by
 * length too.
 */
const changing = (text: string) => ({ questions: [{ options: [{ preview: expect.stringContaining(text) }, {}] }] });

/**
 * `more` goes inside the app's braces and has to bring its own comma: `web("shop", ", env: {KEY:
 * x}")` gives `apps: {shop: {startup: npm start, env: {KEY: x}}}`.
 */
const web = (name: string, more = "") => `apps: {${name}: {startup: npm start${more}}}`;

/** Two repositories of a project, and what the agents of its threads do with their apps files. */
async function shop(files: Record<string, string> = {}) {
  const folder = await temporaryFolder();
  // The two empty files are there so that both repository folders exist even when a test gives no
  // apps file.
  for (const [path, text] of Object.entries({ "api/a": "", "web/a": "", ...files })) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
  const changed = vi.fn();
  const rebuild = vi.fn(async () => true);
  // Only the warning that starts with the saved repository's name is expected back, without that
  // prefix: saving web yields just "No tools."
  const warnings = ["web: No tools.", "api: No health check.", "Everything else."];
  const served = await servedThread({
    folder,
    changed,
    sandbox: {
      // These two methods are all the stub has, so a route that reached for another one would fail
      // with a TypeError.
      read: async () => ({ state: "ready", portsPending: true }),
      load: async () => ({ kind: "ok", plan: { warnings, unsupported: ["services"] } }),
    } as unknown as ThreadSandbox,
    images: { latestBuild: () => null, rebuild },
  });
  const { controller, project, agentOf, startRun, run } = served;
  controller.projects.setRepoDirs(project.id, ["api", "web"], "template");
  const agent = async (of = run) => {
    await controller.prepareWorkspace(of.threadId);
    const { call, send } = await agentOf(of);
    // Numbers the events within one run. Each agent has its own run, so each count starts at 1.
    let seq = 0;
    const tell = (event: TarnEvent) =>
      controller.database.sqlite
        .prepare("INSERT INTO run_events (run_id, seq, event_json) VALUES (?, ?, ?)")
        .run(of.id, ++seq, JSON.stringify(event));
    return {
      /** The person answers what a call gave to ask, by the place of the answer in the window. */
      answer(refused: unknown, choice: 0 | 1, note = "") {
        // Takes the answer of an earlier call, which must hold a question; one without it makes
        // the lookup of the option below throw.
        const { question } = refused as { question: Ask };
        // The token ties the answer to its question, so both events have to carry the same one.
        const token = randomUUID();
        tell({ kind: "question.ask", data: { ...question, token } });
        const { label } = question.questions[0].options[choice];
        // A note follows the label on a new line, as in the label, a line break and "Thank you!".
        // Without a note the inner expression is the empty string and the label stands alone.
        tell({ kind: "question.answered", data: { token, answer: `${label}${note && `\n${note}`}` } });
      },
      save: (repo: string, yaml: string) => call("environment-config-save", { repo, yaml }),
      promote: (repo: string, confirmed = true) => call("environment-config-promote", { repo, confirmed }),
      discard: (repo: string) => call("environment-config-discard", { repo }),
      // An empty name asks for the repositories of the whole project.
      read: (repo = "") => send(`/api/thread-mcp/environment-config?repo=${repo}`),
      promoteSecret: (secret: object) => call("sandbox-secret-promote", secret),
    };
  };
  return { ...served, ...(await agent()), changed, rebuild, another: () => agent(startRun()) };
}

test("an agent saves an apps file for its thread, makes it the project's, and takes one back", async () => {
  const { another, answer, changed, controller, discard, promote, read, rebuild, run, save } = await shop({
    "web/apps.yml": web("shop"),
  });
  // The name is matched regardless of case and comes back as the folder is written.
  expect(await save("WEB", web("site"))).toMatchObject({
    ok: true,
    repo: "web",
    apps: ["site"],
    scope: "workspace",
    warnings: ["No tools."],
    note: expect.stringContaining("`sandbox_rebuild`"),
  });
  expect(changed).toHaveBeenCalledWith(run.threadId);
  expect(await read("web")).toMatchObject({
    repos: [{ repo: "web", scope: "workspace", divergesFromProject: true, projectAppsYaml: web("shop") }],
    reference: expect.stringContaining("tarn.apps.yml"),
  });
  // The thread's file differs and the project has a text of its own, which makes it "diverged" and
  // not "project_unset".
  expect(await localEnvironmentDivergence(controller, run.threadId)).toEqual([{ repo: "web", status: "diverged" }]);
  // A second thread still sees the project's file, and a repository without one is reported with
  // nulls and an empty list, not as an error.
  const other = await another();
  expect(await other.read()).toMatchObject({
    repos: [
      { repo: "api", appsYaml: null, apps: [], validationError: null },
      { repo: "web", apps: ["shop"], scope: "project", divergesFromProject: false },
    ],
  });

  expect(await promote("web", false)).toEqual([400, expect.stringContaining("explicit OK")]);
  // There is nothing of this thread's own to promote for api, which is an answer and not a
  // refusal.
  expect(await promote("api")).toMatchObject({ promoted: false });
  const asked = await promote("web");
  // The preview is a diff, so the project's present line shows up with a minus in front.
  expect(asked).toMatchObject({ promoted: false, question: changing("-apps: {shop:") });
  // Until the person has answered, the project's file stays and no rebuild starts.
  expect(await other.read("web")).toMatchObject({ repos: [{ apps: ["shop"] }] });
  expect(rebuild).not.toHaveBeenCalled();
  // The added note must not keep the chosen label from counting as a yes.
  answer(asked, 0, "Thank you!");
  expect(await promote("web")).toMatchObject({
    promoted: true,
    replacedExistingConfig: true,
    apps: ["site"],
    baseRebuild: [{ nodeId: "local", action: "building" }],
  });
  expect(await other.read("web")).toMatchObject({ repos: [{ apps: ["site"] }] });

  // Discarding brings back the project's file as it is now, which is the promoted "site" and no
  // longer "shop".
  await other.save("web", web("kiosk"));
  expect(await other.discard("web")).toMatchObject({ discarded: true, appsYaml: expect.stringContaining("site") });
  // Earlier steps called the mock already. Without clearing it the check below could not tell that
  // this discard, which finds nothing to take back, reports no change.
  changed.mockClear();
  expect(await discard("web")).toMatchObject({ discarded: false });
  expect(changed).not.toHaveBeenCalled();
});

test("an apps file that would break the project is refused, and nothing changes", async () => {
  const { another, answer, discard, promote, read, save } = await shop({ "web/apps.yml": "apps: [" });
  expect(await save("hats", "")).toEqual([404, 'repo "hats" is not part of this project — repos: api, web']);
  expect(await save("api", "apps: 1")).toEqual([400, expect.stringMatching(/^invalid tarn\.apps\.yml — /)]);
  // The limit counts bytes: the character takes three in UTF-8, so 90,000 of them make 270,000
  // bytes, above the 262,144 of 256 KiB, though the text has only about 90,000 characters.
  expect(await save("api", `# ${"鞋".repeat(90_000)}`)).toEqual([400, expect.stringContaining("larger than 256 KiB")]);
  expect(await save("api", "apps: {a: {startup: a, port: 1}, b: {startup: b, port: 2}}")).toEqual([
    400,
    expect.stringContaining("No app serves the preview URL"),
  ]);
  // Replaces the unreadable file within this thread, so that "shop" is a name in use when api
  // tries to define it too.
  await save("web", web("shop"));
  expect(await save("api", web("shop"))).toEqual([409, expect.stringContaining('"shop" is already defined in web.')]);
  // Taking the thread's file back would bring the project's unreadable one into effect, so the
  // discard is refused and the next read still finds the thread's version.
  expect(await discard("web")).toEqual([409, expect.stringMatching(/^Kept this thread's config: web\/apps\.yml/)]);
  expect(await read()).toMatchObject({ repos: [{ scope: "project" }, { scope: "workspace", apps: ["shop"] }] });

  // Each thread may have its own, but the project only one of them.
  const other = await another();
  await other.save("api", web("shop"));
  answer(await promote("web"), 0);
  other.answer(await other.promote("api"), 0);
  // Both promotions already have their yes and run at the same time. Each is fine alone, but
  // together they would define "shop" twice, so exactly one may pass, whichever it is.
  const answers = await Promise.all([promote("web"), other.promote("api")]);
  // Refusals arrive as a pair of status and message, successes as plain objects, which is what the
  // filter goes by.
  expect(answers.filter((answer) => Array.isArray(answer))).toEqual([[409, expect.stringContaining('"shop"')]]);
});

test("the person's yes holds for what they saw, and a no is no", async () => {
  const { another, answer, promote, save } = await shop();
  await save("web", web("shop"));
  answer(await promote("web"), 0);
  // The yes was given for the text without `env`, so the changed text has to be asked about anew.
  await save("web", web("shop", ", env: {KEY: x}"));
  const asked = await promote("web");
  expect(asked).toMatchObject({ promoted: false, question: changing("KEY: x") });
  answer(asked, 1);
  // After a no the same promotion is not asked about again. The answer quotes the option that was
  // chosen and holds no question.
  const refused = await promote("web");
  expect(refused).toMatchObject({ promoted: false, note: expect.stringContaining("“Keep it in this thread”") });
  expect(refused).not.toHaveProperty("question");
  expect(await (await another()).read("web")).toMatchObject({ repos: [{ apps: [] }] });
});

test("an agent gets an item of the person's vault that the project names, or once they agree", async () => {
  // The list inside the template string is joined by commas, so `from("Shop", "Mail")` gives one
  // `secrets_from` line with two entries.
  const from = (...items: string[]) =>
    `secrets_from: [${items.map((item) => `{source: 1password, item: ${item}, as: fields}`)}]\n`;
  const { another, answer, read, save } = await shop({ "web/apps.yml": `${from("Shop")}${web("shop")}` });
  const none = "replace-with-1password-item-id";
  // Neither item needs a yes: "Shop" is already named by the project's web file, though for
  // another repository, and the other text is let through as it is.
  expect(await save("api", `${from("Shop", none)}${web("api")}`)).toMatchObject({ ok: true, apps: ["api"] });
  // Here the item sits inside the app and not at the top of the file, and it still has to be asked
  // about. The trailing remark lets the test see that the text is stored unchanged.
  const wanted = `${web("api", `, ${from("Bank").trim()}`)} # mine`;
  const asked = await save("api", wanted);
  expect(asked).toMatchObject({ ok: false, question: { prompt: expect.stringContaining("“Bank”") } });
  // A save that waits for consent writes nothing, so the earlier file is still in place.
  expect(await read("api")).toMatchObject({ repos: [{ appsYaml: expect.stringContaining("Shop") }] });
  answer(asked, 0);
  expect(await save("api", wanted)).toMatchObject({ ok: true });
  expect(await read("api")).toMatchObject({ repos: [{ appsYaml: wanted }] });
  // The yes was for one item, and for this thread.
  expect(await save("api", `${from("Bank", "Mail")}${web("api")}`)).toMatchObject({ ok: false });
  expect(await (await another()).save("api", wanted)).toMatchObject({ ok: false });
});

test("long apps files come one by one", async () => {
  const { read, save } = await shop();
  // Each file has 33 characters of YAML, 3 for the comment sign with its spaces and 21,000 of
  // filling, so 21,036. Two make 42,072, which the pattern below expects in the note.
  for (const repo of ["api", "web"]) await save(repo, `${web(repo)} # ${"x".repeat(21_000)}`);
  expect(await read()).toMatchObject({
    repos: [{ apps: ["api"], appsYamlOmitted: true }, { apps: ["web"] }],
    documentsNote: expect.stringMatching(/\(42,\d{3} characters\)/),
  });
  // Asked for by name, a file comes with its text.
  expect(await read("web")).toMatchObject({ repos: [{ appsYaml: expect.stringContaining("xxx") }] });
});

test("a thread's secret becomes the project's, and its value is never told", async () => {
  const { answer, controller, project, promoteSecret, read, run, save } = await shop();
  // KEY is declared for the repository and so has no app, while TOKEN belongs to the app api.
  await save("api", "secrets: {KEY: Ask Ann}\napps: {api: {startup: a, secrets: [TOKEN]}}");
  const key = { projectId: project.id, threadId: run.threadId, repo: "api", app: "api", name: "TOKEN" };
  controller.sandboxSecrets.store.upsert(key, "c2VhbGVk");
  const secrets = async () => ((await read("api")) as { repos: { secrets: object[] }[] }).repos[0]!.secrets;
  // `toEqual` allows no further fields, so a secret's value in the answer would make this fail.
  expect(await secrets()).toEqual([
    { app: null, name: "KEY", hint: "Ask Ann", projectValue: false, threadValue: false },
    { app: "api", name: "TOKEN", hint: null, projectValue: false, threadValue: true },
  ]);
  const secret = { repo: "api", app: "api", name: "TOKEN" };
  const none = [404, "This thread has no value for that secret."];
  // Without an app this names another secret, the repository-wide TOKEN, for which the thread
  // holds nothing.
  expect(await promoteSecret({ repo: "api", name: "TOKEN", confirmed: true })).toEqual(none);
  expect(await promoteSecret({ ...secret, confirmed: false })).toEqual([400, expect.stringContaining("explicit OK")]);
  const asked = await promoteSecret({ ...secret, confirmed: true });
  expect(asked).toMatchObject({ promoted: false, question: { prompt: expect.stringContaining("TOKEN") } });
  answer(asked, 0);
  expect(await promoteSecret({ ...secret, confirmed: true })).toMatchObject({ ok: true, promoted: true, ...secret });
  // The value was moved and not copied, so a repeated call finds none in the thread.
  expect(await promoteSecret({ ...secret, confirmed: true })).toEqual(none);
  expect((await secrets())[1]).toMatchObject({ projectValue: true, threadValue: false });
});
