/*
 * Exercises RuntimePlans against stubbed dependencies: plans are parsed from short apps files,
 * completed with addresses and secrets, and compared with what apps would receive. Each
 * RuntimePlans remembers the last values its secret stores gave, so the tests reuse one instance
 * where memory matters and build a new one where there must be none. Within such a test the calls
 * depend on their order, because a successful read has to come before the failures that fall back
 * on it.
 */
import { expect, test, vi } from "vitest";
import { parseAppsYaml } from "../definition/parse-apps-yaml.ts";
import { environmentPlan } from "../definition/plan/environment-plan.ts";
import type { EngineDependencies, SandboxWorkspace } from "./dependencies.ts";
import { engineContext } from "./engine-context.ts";
import { RuntimePlans } from "./runtime-plans.ts";

const workspace: SandboxWorkspace = { id: "w", hostPath: "/w", status: "prepared", checkpoint: null };
/**
 * Gives a plan something of each kind to fill in: an outside source, a secret for the whole repo,
 * a secret of one app, and a variable that needs the preview's address.
 */
const BOUND = `
secrets_from: {source: 1password, item: shared, as: note}
secrets: {TOKEN: from the dashboard}
env: {URL: "{{ tarn.TARN_ENVIRONMENT_URL }}"}
apps: {web: {startup: web, secrets: {KEY: null}}}`;

/**
 * An Error as `origin` makes the preview lookup reject, while null means that there is no preview.
 * The cast lets a test pass only the dependencies that its path reaches.
 */
function plans(deps: Partial<EngineDependencies>, origin: string | null | Error = null) {
  const sandboxes = { sandboxOfWorkspace: () => "s", projectOf: () => "p" };
  return new RuntimePlans({
    context: engineContext({ sandboxes, containers: {}, ...deps } as unknown as EngineDependencies),
    routes: {
      async previewOrigin() {
        if (origin instanceof Error) throw origin;
        return origin;
      },
    },
  });
}

function planOf(text: string, dir: string | null = null) {
  return environmentPlan([{ dir, config: parseAppsYaml(text) }]);
}

test("a plan gets its addresses and the values of its bindings", async () => {
  const resolve = vi.fn(async () => ({ ".": { repo: { SQL: "bound" }, apps: { web: { KEY: "own" } } } }));
  const sources = { repoName: () => "shop", access: () => "token and vault", resolve };
  const origin = "https://env-1a2b3c4d.shop.localhost:43685";
  const runtime = await plans({ secrets: { sources } }, origin).runtimePlan(workspace, planOf(BOUND));
  expect(runtime.apps[0]!.env).toMatchObject({ URL: origin, TARN_PORT: "43685", SQL: "bound", KEY: "own" });
  expect(runtime.domain).toMatchObject({ TARN_ENVIRONMENT_URL: origin });
  expect(resolve).toHaveBeenCalledWith("p", [expect.objectContaining({ key: ".", name: "shop" })], runtime.domain);

  resolve.mockRejectedValue(new Error("The vault is locked."));
  const notices = ["Secrets not loaded: The vault is locked."];
  // A new instance remembers no values, so the failure leaves only its notice. That notice alone
  // is enough to have the plan built again, here with an empty URL since there is no origin.
  const locked = await plans({ secrets: { sources } }).runtimePlan(workspace, planOf(BOUND));
  expect(locked).toMatchObject({ notices, secretSourceNotices: notices, apps: [{ env: { URL: "" } }] });
  expect(locked).not.toHaveProperty("domain");
});

test("earlier values of bindings hold only while their source does not answer, for what they were read with", async () => {
  const resolve = vi.fn(async () => ({ ".": { repo: { SQL: "live" }, apps: { web: {} } } }));
  // What `access` returns is part of the key that remembered values are compared by, so changing
  // it makes them unusable without deleting them.
  let vault = "production";
  const sources = {
    repoName: () => "shop",
    access: () => vault,
    hasAnswered: (error: unknown) => error instanceof RangeError,
    resolve,
  };
  const withVault = plans({ secrets: { sources } });
  const sql = async () => {
    const { apps, unknown } = await withVault.runtimePlan(workspace, planOf(BOUND));
    return [apps[0]!.env["SQL"], unknown];
  };
  expect(await sql()).toEqual(["live", false]);
  resolve.mockRejectedValue(new Error("No answer."));
  // The bindings and the access are the same as at the last success, so its values stand in and
  // the plan still counts as known.
  expect(await sql()).toEqual(["live", false]);
  vault = "development";
  expect(await sql()).toEqual([undefined, true]);
  vault = "production";
  resolve.mockRejectedValue(new RangeError("There is no such item."));
  // "live" is still remembered for production, but an error that counts as an answer returns
  // before the memory is consulted. Nothing is left unread, so `unknown` is false.
  expect(await sql()).toEqual([undefined, false]);
});

test("a plan that needs nothing stays the same", async () => {
  const plan = planOf(BOUND);
  // `toBe` checks identity: with neither an address nor a source to ask, the very object that came
  // in is returned.
  expect(await plans({}).runtimePlan(workspace, plan)).toBe(plan);
});

test("apps also run without a preview, and the plan says why there is none", async () => {
  const { apps, notices } = await plans({}, new Error("No port.")).runtimePlan(workspace, planOf(BOUND));
  expect([apps.length, notices]).toEqual([1, ["The apps have no preview address: No port."]]);
});

test("only a declared preset has its secret read", async () => {
  const secret = vi.fn<NonNullable<EngineDependencies["presets"]>["secret"]>(async (projectId) => ({
    projectId,
    master: "m",
  }));
  const { declared } = planOf("services: {base: {preset: supabase, version: 1}}");
  const [{ config: preset }] = declared as [(typeof declared)[number]];
  expect(await plans({ presets: { secret } }).presetSecret("w", { services: [] })).toBeNull();
  expect(secret).not.toHaveBeenCalled();
  expect(await plans({ presets: { secret } }).presetSecret("w", preset)).toEqual({ projectId: "p", master: "m" });
  secret.mockRejectedValue(new Error("locked"));
  // A failed read becomes a refusal in the result instead of a rejection, and the text of the
  // error stays out of it.
  expect(await plans({ presets: { secret } }).presetSecret("w", preset)).toEqual({
    refused: "This installation’s Supabase secret could not be read, so the Supabase preset does not run.",
  });
});

test("saved secrets go to the apps that run, and their status tells no value", async () => {
  const plan = planOf(BOUND, "api");
  const [web] = plan.shells.apps;
  // An app that only routes runs nothing, so it must not appear among the receivers expected
  // below.
  plan.shells.apps.push({ ...web!, name: "mail", routingOnly: true });
  const saved = {
    forLaunch: vi.fn(async () => ({ env: { web: { KEY: "k" } }, notices: [] })),
    status: vi.fn(() => []),
  };
  const withStore = plans({ secrets: { saved } });
  expect(await withStore.secretsForLaunch("s", plan)).toEqual({ env: { web: { KEY: "k" } }, notices: [] });
  expect(saved.forLaunch).toHaveBeenCalledWith("p", "s", [{ name: "web", repo: "api" }]);
  // The store can't read values but knows which names remain. `saved` is empty, so the remembered
  // KEY is filtered out and web keeps an empty set.
  saved.forLaunch.mockResolvedValueOnce({ env: {}, notices: [], unread: true, saved: {} } as never);
  expect(await withStore.secretsForLaunch("s", plan)).toMatchObject({ env: { web: {} }, unread: true });
  saved.forLaunch.mockRejectedValue(new Error("locked"));
  // A rejection says nothing about the remaining names, so the remembered values return whole. KEY
  // is still there because unread answers never overwrite the memory.
  expect(await withStore.secretsForLaunch("s", plan)).toEqual({
    env: { web: { KEY: "k" } },
    notices: [],
    unread: true,
  });
  expect(await plans({ secrets: { saved } }).secretsForLaunch("s", plan)).toEqual({
    env: {},
    notices: ["The saved secrets could not be read, so the apps started without them."],
    unread: true,
  });
  expect(withStore.secretStatus(workspace, plan)).toEqual([]);
  const unsaved = { repo: "api", projectValue: false, sandboxValue: false };
  // Without a store the status comes from the declarations alone, those of the repo before those
  // of its apps, with every value reported as absent.
  expect(plans({}).secretStatus(workspace, plan)).toEqual([
    { ...unsaved, app: null, name: "TOKEN", hint: "from the dashboard" },
    { ...unsaved, app: "web", name: "KEY", hint: null },
  ]);
});
