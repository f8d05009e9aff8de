/*
 * Drives LocalOnePassword with a real settings store and a fake client that has two vaults and
 * four items. The first test follows the token and vault through update and vaults; the second
 * sends parsed apps files through resolve and checks which item each name picks. The mocks for
 * connect and list show when 1Password is asked at all.
 */
import { expect, test, vi } from "vitest";
import { parseAppsYaml } from "#sandbox/definition/parse-apps-yaml.ts";
import { temporaryThreads } from "#test/threads.ts";
import { LocalOnePassword } from "./one-password.ts";
import { OnePasswordSettingsStore } from "./one-password-store.ts";

const NOT_CONFIGURED = "1Password is not configured for this project.";

/**
 * Three titles differ from a wanted name only by case or suffix, and one item is archived, so
 * exact, loose and ambiguous matches can each be provoked.
 */
const items = [
  { id: "1", title: "Backend 100%", state: "active" },
  { id: "2", title: "backend", state: "active" },
  { id: "3", title: "BACKEND", state: "active" },
  { id: "4", title: "Old", state: "archived" },
];

async function withVault() {
  const { database, project } = await temporaryThreads();
  const list = vi.fn(async () => items);
  const client = {
    vaults: {
      list: async () => [
        { id: "v", title: "Work" },
        { id: "u", title: "Home" },
      ],
    },
    items: {
      list,
      get: async (_vault: string, id: string) => ({
        notes: `ID=${id}`,
        fields: [
          { title: "TOKEN", fieldType: "Concealed", value: `t${id}` },
          { title: "SITE", fieldType: "Url", value: "https://example.com" },
          { title: "EMPTY", fieldType: "Text", value: "" },
        ],
      }),
    },
  };
  const connect = vi.fn(async (_token: string) => client);
  const onePassword = new LocalOnePassword({
    store: new OnePasswordSettingsStore(database),
    unlock: async () => ({ ok: true, token: "opened" }),
    connect,
    resolveTimeoutMs: 60_000,
  });
  const projectId = project.id;
  const resolve = (...bindings: string[]) => {
    const config = parseAppsYaml(`secrets_from: [${bindings.map((binding) => `{source: 1password, ${binding}}`)}]`);
    return onePassword.resolve(projectId, [{ key: ".", name: "shop", config }], {});
  };
  return { onePassword, projectId, resolve, connect, list };
}

test("a project's token and vault", async () => {
  const { onePassword, projectId, connect } = await withVault();
  expect(await onePassword.vaults(projectId)).toEqual([]);
  expect(() => onePassword.ciphertext(projectId)).toThrow(NOT_CONFIGURED);
  // The vault id is trimmed from " v " to "v", and the next update, which names neither field, has
  // to leave both in place.
  onePassword.update({ projectId, ciphertext: "c2VhbGVk", vaultId: " v " });
  expect(onePassword.update({ projectId })).toEqual({
    projectId,
    onePasswordConfigured: true,
    onePasswordVaultId: "v",
  });
  expect((await onePassword.vaults(projectId)).map(({ title }) => title)).toEqual(["Home", "Work"]);
  // The error's text holds the opened token, so the refusal must carry a fixed sentence instead.
  connect.mockRejectedValue(new Error("invalid token: opened"));
  await expect(onePassword.vaults(projectId)).rejects.toThrow("Could not read this project’s 1Password vaults.");
  expect(onePassword.update({ projectId, ciphertext: null })).toMatchObject({ onePasswordVaultId: null });
});

test("apps files name items by id, title or reference", async () => {
  const { onePassword, projectId, resolve, connect, list } = await withVault();
  expect(await resolve()).toEqual({});
  // Without a token the refusal comes before any connection is made.
  await expect(resolve("item: a, as: note")).rejects.toThrow(NOT_CONFIGURED);
  expect(connect).not.toHaveBeenCalled();

  onePassword.update({ projectId, ciphertext: "c2VhbGVk", vaultId: "v" });
  // The placeholder binds nothing, and the other two both lead to item 1: %20 and %25 decode to
  // "Backend 100%", and the plain title matches despite its case. Of the fields only TOKEN
  // remains, since SITE is a Url and EMPTY has no value.
  const bound = await resolve(
    "item: replace-with-1password-item-id, as: fields",
    "item: op://Work/Backend%20100%25/password, as: fields",
    "item: backend 100%, as: note",
  );
  expect(bound["."]!.repo).toEqual({ TOKEN: "t1", ID: "1" });
  expect(list).toHaveBeenCalledTimes(1);
  // The exact title wins, so "backend" is item 2 although "BACKEND" differs only in case.
  // "Backend" equals neither and fits both, so it is refused.
  expect((await resolve("item: backend, as: note"))["."]!.repo).toEqual({ ID: "2" });
  await expect(resolve("item: Backend, as: note")).rejects.toThrow('Multiple 1Password items named "Backend" exist');
  await expect(resolve("item: Old, as: note")).rejects.toThrow('1Password item "Old" was not found');
  list.mockRejectedValue(new Error("request with token opened failed"));
  await expect(resolve("item: backend, as: note")).rejects.toThrow("Could not read this project’s 1Password vaults.");
});
