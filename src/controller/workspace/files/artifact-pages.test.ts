/*
 * Runs ArtifactPages on a real temporary workspace with one page, a secret beside the artifact
 * folder and links that lead out to it. One test checks the body and policy of the page, the other
 * expects 404 for paths that name no ordinary file inside.
 */
import { randomUUID } from "node:crypto";
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ArtifactPages } from "./artifact-pages.ts";

const threadId = randomUUID();

async function workspace() {
  const root = await temporaryFolder();
  await mkdir(join(root, ".artifacts/my plan"), { recursive: true });
  await writeFile(join(root, ".artifacts/my plan/index.html"), "<h1>Plan</h1>");
  await writeFile(join(root, "secret.html"), "secret");
  // A link's target counts from the folder that holds the link, so this is the secret in the root,
  // and "up" is the root itself.
  await symlink("../secret.html", join(root, ".artifacts/link.html"));
  await symlink("..", join(root, ".artifacts/up"));
  return new ArtifactPages((id) => (id === threadId ? root : null));
}

test("a page that an agent wrote opens under a policy that keeps it to its own files", async () => {
  const pages = await workspace();
  const root = `/api/workspace/artifacts/${threadId}/`;
  const answer = await pages.serve({ origin: "tarn-local://app", path: `${root}my%20plan/index.html` });
  expect(answer).toMatchObject({ status: 200, body: Buffer.from("<h1>Plan</h1>") });
  const policy = answer!.headers["content-security-policy"]!;
  expect(policy).toMatch(/^sandbox allow-scripts/);
  expect(policy).toContain(`connect-src tarn-local://app${root};`);
});

// In turn a linked file, a linked folder on the way, parent steps written with escapes (%2F is a
// slash, %2e a dot), a missing file, a folder and a malformed escape.
test.each([
  "link.html",
  "up/secret.html",
  "..%2Fsecret.html",
  "%2e%2e/secret.html",
  "gone.html",
  "my%20plan",
  "%zz.html",
])("nothing but ordinary files of the artifact folder is served: %s", async (path) => {
  const pages = await workspace();
  const asked = { origin: "tarn-local://app", path: `/api/workspace/artifacts/${threadId}/${path}` };
  expect(await pages.serve(asked)).toMatchObject({ status: 404 });
});
