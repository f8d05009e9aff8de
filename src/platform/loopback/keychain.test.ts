import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { systemKeychain } from "./keychain.ts";

/** A keyring that keeps one text in a file, and answers as the real one does. */
async function keyring(lookup = '[ "$3" = tarnwick ] && cat "$0.kept" 2>/dev/null') {
  const folder = await temporaryFolder();
  await writeFile(
    join(folder, "secret-tool"),
    `#!/bin/sh\nif [ "$1" = store ]; then cat >"$0.kept"; else ${lookup} || exit 1; fi\n`,
  );
  await chmod(join(folder, "secret-tool"), 0o755);
  return { PATH: `${folder}:/usr/bin:/bin` };
}

test("secrets are sealed with a key that the desktop's keyring keeps", async () => {
  const env = await keyring();
  const sealed = systemKeychain(env)!.encrypt("sk-ü");
  expect(Buffer.from(sealed).includes("sk-")).toBe(false);
  expect(systemKeychain(env)!.decrypt(sealed)).toBe("sk-ü");
  expect(() => systemKeychain({ ...env })!.decrypt(sealed.slice(1))).toThrow();
});

test("without a keyring that answers there is no keychain", async () => {
  expect(systemKeychain({ PATH: "/nowhere" })).toBeNull();
  expect(systemKeychain(await keyring("{ echo 'Cannot autolaunch D-Bus' >&2; false; }"))).toBeNull();
});
