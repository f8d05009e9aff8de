/*
 * Runs InstallationSecrets against a temporary database and small fake keychains, to pin down when
 * a secret is made, reused or replaced. Each fake unlock reads the sealed text back through the
 * `secrets` variable, so control goes from get to the keychain and back into sealed. A second
 * instance on the same database stands for a restart: it shares the rows but none of the answers
 * held in memory.
 */
import { expect, test, vi } from "vitest";
import { temporaryDatabase } from "#test/database.ts";
import { InstallationSecrets } from "./installation-secrets.ts";

/** Seals by turning the text around. */
const turned = (text: string) => [...text].reverse().join("");

test("a secret is made once for an installation, and only its sealed form is kept", async () => {
  const database = await temporaryDatabase();
  const seal = vi.fn(async (_name: string, secret: string) => ({ ok: true as const, sealed: turned(secret) }));
  const keychain = {
    sealInstallationSecret: seal,
    unlockInstallationSecret: async () => ({ ok: true as const, secret: turned(sealed()) }),
  };
  const sealed = (): string => secrets.sealed("supabase").sealed;
  const secrets: InstallationSecrets = new InstallationSecrets({ database, keychain });
  seal.mockResolvedValueOnce({ ok: false, reason: "Locked." } as never);
  expect(await secrets.get("supabase")).toEqual({ ok: false, reason: "Locked." });
  expect(() => secrets.sealed("supabase")).toThrow("No such installation secret.");

  // Both calls come before the first answer, so they share one promise and one seal. With the
  // refused attempt above that makes two seal calls, which also shows that a refusal is not
  // remembered.
  const [made, same] = await Promise.all([secrets.get("supabase"), secrets.get("supabase")]);
  expect(made).toMatchObject({ ok: true, secret: expect.objectContaining({ length: 32 }) });
  expect(same).toBe(made);
  expect(seal).toHaveBeenCalledTimes(2);
  expect(await new InstallationSecrets({ database, keychain }).get("supabase")).toEqual(made);
  expect(await new InstallationSecrets({ database, keychain: {} }).get("supabase")).toMatchObject({ ok: false });
});

// The sealed text is the key followed by the hex secret, so changing `key` from a to b makes the
// stored row unreadable, while `isLocked` makes both directions refuse.
test("a secret is made anew once the keychain was reset, and kept while it is only locked", async () => {
  const database = await temporaryDatabase();
  let key = "a";
  let isLocked = false;
  const keychain = {
    sealInstallationSecret: async (_name: string, secret: string) =>
      isLocked ? { ok: false as const, reason: "Locked." } : { ok: true as const, sealed: key + secret },
    unlockInstallationSecret: async () => {
      const { sealed } = secrets.sealed("supabase");
      if (isLocked || !sealed.startsWith(key)) return { ok: false as const, reason: "Not unlocked." };
      return { ok: true as const, secret: sealed.slice(key.length) };
    },
  };
  let secrets = new InstallationSecrets({ database, keychain });
  const first = await secrets.get("supabase");
  secrets = new InstallationSecrets({ database, keychain });
  isLocked = true;
  expect(await secrets.get("supabase")).toEqual({ ok: false, reason: "Not unlocked." });
  isLocked = false;
  expect(await secrets.get("supabase")).toEqual(first);

  key = "b";
  // The variable has to hold the instance that get is called on: the trial value lives in that
  // instance alone, and unlock finds it only through `secrets`.
  secrets = new InstallationSecrets({ database, keychain });
  const second = await secrets.get("supabase");
  expect(second).toMatchObject({ ok: true, isNew: true });
  expect(second).not.toMatchObject(first);
  const { isNew: _, ...kept } = second as Extract<typeof second, { ok: true }>;
  expect(await new InstallationSecrets({ database, keychain }).get("supabase")).toEqual(kept);
});
