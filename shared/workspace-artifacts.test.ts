/*
 * Checks which workspace paths lead into the artifact folder and which of those open as pages.
 */
import { expect, test } from "vitest";
import { isWorkspaceArtifactEntry, workspaceArtifactPath } from "./workspace-artifacts.ts";

// The last two rows straddle a limit on a name's UTF-8 bytes, not its characters: 125 × 2 + 5 =
// 255 passes, 126 × 2 + 5 = 257 does not.
test.each([
  [".artifacts/plan/index.html", "plan/index.html", true],
  [".artifacts/Plan.HTM", "Plan.HTM", true],
  [".artifacts/plan/style.css", "plan/style.css", false],
  [".artifacts/plan.html.txt", "plan.html.txt", false],
  ["src/index.html", null, false],
  [".artifacts/", null, false],
  [".artifacts/../src/index.html", null, false],
  [".artifacts//index.html", null, false],
  [".artifacts/.GIT/index.html", null, false],
  [".artifacts/a\\b.html", null, false],
  [".artifacts/a\nb.html", null, false],
  [`.artifacts/${"é".repeat(125)}.html`, `${"é".repeat(125)}.html`, true],
  [`.artifacts/${"é".repeat(126)}.html`, null, false],
])("%j lies at %j in the artifact folder; a page: %s", (path, inside, isPage) => {
  expect(workspaceArtifactPath(path)).toBe(inside);
  expect(isWorkspaceArtifactEntry(path)).toBe(isPage);
});
