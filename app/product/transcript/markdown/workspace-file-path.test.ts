import { expect, test } from "vitest";
import { detectWorkspaceFilePath } from "./workspace-file-path.ts";

test.each([
  ["src/app.py:42", "src/app.py"],
  ["src/app.py:42:7", "src/app.py"],
  ["app/Dockerfile", "app/Dockerfile"],
  [".gitignore", ".gitignore"],
  ["../notes.md", null],
  ["/etc/hosts.txt", null],
  ["https://example.com/a.ts", null],
  ["@scope/pkg.js@1.2.3", null],
  ["my notes.md", null],
  [".ts", null],
  ["cart.total", null],
  ["console.log", null],
  ["Next.js", null],
  ["", null],
])("%o names the file %o", (text, path) => {
  expect(detectWorkspaceFilePath(text)).toBe(path);
});
