/*
 * Checks which texts count as workspace files, for inline code and for link addresses. Inline code
 * loses its position, while a link keeps it and loses the root before the path.
 */
import { expect, test } from "vitest";
import { detectWorkspaceFilePath, linkedWorkspaceFile } from "./workspace-file-path.ts";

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

// The address is decoded first, so `My%20Shop` matches the folder `My Shop`. Once the root is cut,
// `../hosts.txt` remains and is refused for its `..`.
test.each([
  ["/workspace/src/app.py:42", "src/app.py:42"],
  ["./docs/%C3%9Cbersicht.md#L3", "docs/Übersicht.md#L3"],
  ["README.md", "README.md"],
  ["/workspace/../etc/hosts.txt", null],
  ["/etc/hosts.txt", null],
  ["/Users/ann/My%20Shop/src/app.py:42", "src/app.py:42"],
  ["/Users/ann/My%20Shop/../hosts.txt", null],
])("a link to %o leads to the file %o", (address, reference) => {
  expect(linkedWorkspaceFile(address, "/Users/ann/My Shop")).toBe(reference);
});
