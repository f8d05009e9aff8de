/*
 * Tests how values saved for a project or one thread end up in the environment of each app. Saving
 * uses the declarations to choose the key that a value is kept under; launching then reads the
 * store, asks a fake keychain to open what the apps need, and returns the variables with notices
 * for the person. The tests share one helper that sets up a project, a thread, the store and the
 * keychain, and some call the store directly to promote or remove values.
 */
import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SandboxSecret, SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import type { DeclaredSecrets } from "#sandbox/secrets/declared-secrets.ts";
import { SandboxSecretRefused } from "#sandbox/secrets/declared-secrets.ts";
import { temporaryThreads } from "#test/threads.ts";
import { SandboxSecretStore } from "./sandbox-secret-store.ts";
import { SandboxSecrets } from "./sandbox-secrets.ts";

const declares = (repo: string, shared: string[], apps: Record<string, string[]>): DeclaredSecrets => {
  const hints = (names: string[]) => Object.fromEntries(names.map((name) => [name, null]));
  return {
    repo,
    secrets: hints(shared),
    apps: Object.entries(apps).map(([name, own]) => ({ name, secrets: hints(own) })),
  };
};
/**
 * KEY is declared in two repositories, so its name alone does not say which value is meant.
 */
const declared = [declares(".", ["SHARED"], { web: ["KEY"], docs: [] }), declares("api", [], { api: ["KEY"] })];

const SEALED_ELSEWHERE = "sealed elsewhere";

/** Saves values for a thread. Its keychain "opens" a ciphertext by leaving it as it is. */
async function withThread() {
  const { database, project, start } = await temporaryThreads();
  const threadId = randomUUID();
  start({ threadId });
  const store = new SandboxSecretStore(database);
  // One value that can't be opened refuses the whole request, so the readable ones only come out
  // when they are asked for separately, through `only`.
  const unlock = vi.fn(async (projectId: string, thread: string | null, only?: SavedSecret) => {
    const secrets = store
      .ciphertexts(projectId, thread, only)
      .map(({ ciphertext, ...place }) => ({ ...place, value: ciphertext }));
    if (secrets.some(({ value }) => value === SEALED_ELSEWHERE)) return { ok: false as const, reason: "Not unlocked." };
    return { ok: true as const, secrets };
  });
  const secrets = new SandboxSecrets({ store, unlock });
  return {
    store,
    secrets,
    unlock,
    projectId: project.id,
    threadId,
    save: (scope: SandboxSecret["scope"], app: string, name: string, value: string, repo?: string, files = declared) =>
      secrets.save({ projectId: project.id, threadId, repo, app, name, scope, ciphertext: value, declared: files }),
    // Only app names and repositories are passed on, not the declarations, so what an app gets
    // follows from the keys that values were saved under.
    launch: (apps = declared, store = secrets) =>
      store.forLaunch(
        project.id,
        threadId,
        apps.flatMap(({ repo, apps }) => apps.map(({ name }) => ({ name, repo }))),
      ),
  };
}

test("a value reaches the apps that declare it, a thread's own one before the project's", async () => {
  const { save, launch, secrets, projectId, threadId } = await withThread();
  // The result tells where the value went: SHARED is declared for the whole repository, so it is
  // kept for all apps although web was named, while KEY stays with web.
  expect(save("project", "web", "SHARED", "all", ".")).toEqual({ repo: ".", app: null });
  expect(save("project", "web", "KEY", "web", ".")).toEqual({ repo: ".", app: "web" });
  save("project", "api", "KEY", "api", "api");
  save("thread", "api", "KEY", "api here", "api");
  expect(await launch()).toEqual({
    env: { web: { SHARED: "all", KEY: "web" }, docs: { SHARED: "all" }, api: { KEY: "api here" } },
    notices: [],
  });
  const status = { hint: null, threadValue: false, projectValue: true };
  expect(secrets.status(projectId, threadId, declared)).toEqual([
    { ...status, app: null, name: "SHARED" },
    { ...status, app: "web", name: "KEY" },
    { ...status, app: "api", name: "KEY", threadValue: true, repo: "api" },
  ]);

  // The project's save must also do away with the thread's "api here", which would otherwise still
  // come first.
  save("project", "api", "KEY", "newer", "api");
  expect((await launch()).env["api"]).toEqual({ KEY: "newer" });
});

test.each([
  ["from an app to all", [], ["KEY"]],
  ["from all to an app", ["KEY"], []],
])("a value stays in use when its declaration moves %s, until a newer one is saved", async (_way, before, after) => {
  const { save, launch } = await withThread();
  // KEY is declared in exactly one place: for all apps when `shared` holds it, else for web alone.
  const declaredAs = (shared: string[]) => [declares(".", shared, { web: shared.length > 0 ? [] : ["KEY"], docs: [] })];
  save("project", "web", "KEY", "old", undefined, declaredAs(before));
  expect((await launch(declaredAs(after))).env["web"]).toEqual({ KEY: "old" });
  // The thread goes first, so the project's turn also proves that a later project value is not
  // hidden by the thread's.
  for (const scope of ["thread", "project"] as const) {
    save(scope, "web", "KEY", `newer for the ${scope}`, undefined, declaredAs(after));
    expect((await launch(declaredAs(after))).env["web"]).toEqual({ KEY: `newer for the ${scope}` });
  }
});

test("what is saved but not declared is told too, and whether any app gets it", async () => {
  const { save, launch, secrets, projectId, threadId } = await withThread();
  save("project", "web", "MAIL", "never declared", ".");
  save("thread", "web", "MAIL", "never declared here", ".");
  save("project", "web", "KEY", "declared", ".");
  save("project", "web", "SHARED", "for all", ".");
  save("project", "api", "KEY", "for api", "api");
  const told = (files: DeclaredSecrets[]) =>
    secrets
      .undeclared(projectId, threadId, files)
      .map(({ repo, app, name, projectValue, threadValue, unused }) => [
        [repo, app, name].filter(Boolean).join("/"),
        ...(projectValue ? ["project"] : []),
        ...(threadValue ? ["thread"] : []),
        ...(unused ? ["unused"] : []),
      ]);
  // The two MAIL values have the same repository, app and name, so they are told as one entry with
  // both scopes.
  expect(told(declared)).toEqual([["web/MAIL", "project", "thread"]]);

  // KEY is now declared for all, but its value is still kept under web, so it counts as undeclared
  // there. The api repository is gone from the files, so no app gets its value and it is unused.
  const later = [declares(".", ["KEY"], { web: [] })];
  expect(told(later)).toEqual([
    ["web/KEY", "project"],
    ["web/MAIL", "project", "thread"],
    ["SHARED", "project"],
    ["api/api/KEY", "project", "unused"],
  ]);
  expect((await launch(later)).env).toEqual({
    web: { KEY: "declared", MAIL: "never declared here", SHARED: "for all" },
  });
});

test("what all apps have is replaced, shared and deleted for all, wherever it is declared", async () => {
  const { store, save, launch, projectId, threadId } = await withThread();
  const files = (shared: string[]) => [declares(".", shared, { web: [], worker: [] })];
  // Undeclared and with nothing kept for all, KEY goes under web alone. Once a value for all
  // exists, a later undeclared save replaces that one, so `app` is null.
  save("project", "web", "KEY", "once for web alone", ".", files([]));
  save("project", "web", "KEY", "for all", ".", files(["KEY"]));
  expect(save("project", "web", "KEY", "replaced", ".", files([]))).toMatchObject({ app: null });
  expect((await launch(files([]))).env).toEqual({ web: { KEY: "replaced" }, worker: { KEY: "replaced" } });
  store.upsert({ projectId, threadId, repo: ".", app: null, name: "KEY" }, "tried");
  const key = { projectId, threadId, repo: ".", app: null, name: "KEY" };
  expect(store.promote(key)).toBe(true);
  expect((await launch(files([]))).env).toEqual({ web: { KEY: "tried" }, worker: { KEY: "tried" } });
  // Without an app the removal takes the values of single apps as well, so no older one comes
  // back.
  expect(store.remove({ ...key, threadId: null })).toBe(true);
  expect((await launch(files([]))).env).toEqual({});
});

test("a thread's value becomes the project's", async () => {
  const { store, save, launch, projectId, threadId } = await withThread();
  save("project", "web", "KEY", "old", ".");
  save("thread", "web", "KEY", "tried", ".");
  const key = { projectId, threadId, repo: ".", app: "web", name: "KEY" };
  expect(store.promote(key)).toBe(true);
  // The first promotion moved the row out of the thread, so there is nothing left to promote.
  expect(store.promote(key)).toBe(false);
  expect(store.ciphertexts(projectId, null)).toMatchObject([{ scope: "project", ciphertext: "tried" }]);
  expect((await launch()).env).toEqual({ web: { KEY: "tried" } });
});

test("apps start without what can't be opened, and the keychain is asked for nothing that no app needs", async () => {
  const { store, save, launch, unlock } = await withThread();
  save("project", "web", "KEY", "value", ".");
  // Only the api app starts and nothing is saved for it; web's value is no reason to ask the
  // keychain.
  await launch([declared[1]!]);
  expect(unlock).not.toHaveBeenCalled();

  const locked = new SandboxSecrets({ store, unlock: async () => ({ ok: false, reason: "Locked." }) });
  const saved = { web: ["KEY"] };
  expect(await launch(declared, locked)).toEqual({ env: {}, notices: ["Locked."], unread: true, saved });
  const { notices } = await launch(declared, new SandboxSecrets({ store }));
  expect(notices).toEqual([
    "The keychain is not reachable from this process, so saved secrets could not be given to the apps.",
  ]);
  // The environment is keyed by app name alone, so two apps called web could not be told apart,
  // and neither gets a value.
  const twice = [declared[0]!, declares("copy", [], { web: [] })];
  expect(await launch(twice)).toMatchObject({
    env: {},
    notices: [expect.stringMatching(/^App web is defined in more/)],
  });
});

test("a value that the keychain can't open is missing alone, until it is entered again", async () => {
  const { save, launch } = await withThread();
  save("project", "web", "SHARED", "all", ".");
  save("project", "api", "KEY", SEALED_ELSEWHERE, "api");
  save("project", "web", "KEY", "not this thread's", ".");
  save("thread", "web", "KEY", SEALED_ELSEWHERE, ".");
  const apps = [declared[0]!];
  // The project's KEY can be opened, but it does not step in for the thread's unreadable one: web
  // starts without KEY. The unreadable value of api goes unmentioned, since that app is not
  // started.
  expect(await launch(apps)).toEqual({
    env: { web: { SHARED: "all" }, docs: { SHARED: "all" } },
    notices: [
      "The keychain could not unlock some saved secrets, so the apps started without them: KEY of web. Enter them again.",
    ],
  });
  save("thread", "web", "KEY", "entered again", ".");
  expect(await launch(apps)).toMatchObject({ env: { web: { SHARED: "all", KEY: "entered again" } }, notices: [] });
});

test("with a new keychain the values entered since open, and the person is not asked for every older one", async () => {
  // Only the clock is faked, so that saving times are exact while timers and promises run as
  // usual.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const { save, launch, unlock, store, projectId, threadId } = await withThread();
  const files = [declares(".", ["A", "B", "C", "NEW"], { web: [] })];
  for (const name of ["A", "B", "C"]) save("thread", "web", name, SEALED_ELSEWHERE, ".", files);
  // One millisecond makes NEW the newest. Promotion gives the others new rows but keeps their
  // times, so they still sort behind it.
  vi.advanceTimersByTime(1);
  save("thread", "web", "NEW", "since", ".", files);
  // They are as old as before.
  for (const name of ["A", "B", "C"]) store.promote({ projectId, threadId, repo: ".", app: null, name });
  const { env, notices } = await launch(files);
  expect(env).toEqual({ web: { NEW: "since" } });
  // The three have equal times, so the row added last comes first: they were promoted as A, B, C
  // and are told in reverse.
  expect(notices).toEqual([expect.stringContaining("C, B, A")]);
  // For all of them, for the new one, and until it is clear that older ones don't open.
  expect(unlock).toHaveBeenCalledTimes(4);
});

// The first two cases both leave out the repository, yet only the second is asked for one, so the
// check of the name comes first.
test.each([
  ["web", "VITE_KEY", undefined, "VITE_KEY starts with VITE_, which is exposed to the browser"],
  ["web", "KEY", undefined, "Choose the repository this value belongs to."],
  ["web", "KEY", "ios", "That repository is not part of this project."],
  ["web", "KEY", "api", "api does not define app web in this thread. Choose the repository that runs it."],
])("no value is saved for %s as %s in %s", async (app, name, repo, message) => {
  const { save } = await withThread();
  const refused = () => save("project", app, name, "value", repo);
  expect(refused).toThrow(SandboxSecretRefused);
  expect(refused).toThrow(message);
});
