/*
 * Runs the keychain against a shell script named `secret-tool`, found first through PATH, whose
 * kept text and lock are files beside it. Each call of `systemKeychain` starts without a key in
 * memory, so a fresh one has to ask the script.
 */
import { chmod, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { systemKeychain } from "./keychain.ts";

/** A keyring that keeps one text in a file, and answers as the real one does. While it is locked, nobody unlocks it. */
async function keyring(lookup = '[ "$3" = tarnwick ] && [ ! -e "$0.locked" ] && cat "$0.kept" 2>/dev/null') {
  const folder = await temporaryFolder();
  await writeFile(
    join(folder, "secret-tool"),
    `#!/bin/sh
case "$1" in
store) cat >"$0.kept" ;;
search) [ ! -e "$0.kept" ] || echo "label = Tarnwick" ;;
lookup) ${lookup} || exit 1 ;;
esac
`,
  );
  await chmod(join(folder, "secret-tool"), 0o755);
  return { PATH: `${folder}:/usr/bin:/bin`, lockFile: join(folder, "secret-tool.locked") };
}

test("secrets are sealed with a key that the desktop's keyring keeps", async () => {
  const env = await keyring();
  const sealed = systemKeychain(env)!.encrypt("sk-ü");
  expect(Buffer.from(sealed).includes("sk-")).toBe(false);
  expect(systemKeychain(env)!.decrypt(sealed)).toBe("sk-ü");
  // Without its first byte, the nonce, the tag and the text are all read one byte off, and the
  // cipher's check fails.
  expect(() => systemKeychain({ ...env })!.decrypt(sealed.slice(1))).toThrow();
});

test("a keyring that stays locked keeps its key", async () => {
  const { lockFile, ...env } = await keyring();
  const sealed = systemKeychain(env)!.encrypt("sk-1");
  await writeFile(lockFile, "");
  const locked = systemKeychain(env)!;
  // The locked lookup prints nothing, which makes a key of 0 bytes instead of 32. The search still
  // finds the entry, so `encrypt` fails too and stores no new key over the old one.
  expect(() => locked.decrypt(sealed)).toThrow();
  expect(() => locked.encrypt("sk-2")).toThrow();
  await rm(lockFile);
  // A failed read is not remembered, so the same keychain works once the lock is gone.
  expect(locked.decrypt(sealed)).toBe("sk-1");
});

test("without a keyring that answers there is no keychain", async () => {
  expect(systemKeychain({ PATH: "/nowhere" })).toBeNull();
  // Exit status 1 alone means "not found"; with a text on stderr it counts as no answer.
  expect(systemKeychain(await keyring("{ echo 'Cannot autolaunch D-Bus' >&2; false; }"))).toBeNull();
});
