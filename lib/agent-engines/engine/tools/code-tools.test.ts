/*
 * Calls the code tools by name in a workspace made by `toolRun` and compares the full text they
 * answer with. Symbol search and structural rewriting work on small files written beforehand. For
 * diagnostics a tiny script stands in for the language server, put under the name and at the place
 * where the tool is expected to look. The changes go through the Write and Edit tools there, since
 * Diagnose without paths reports on what was changed.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { toolRun } from "#test/tool-calls.ts";

test("a symbol is found by its meaning, in every language alike", async () => {
  const { call, folder } = await toolRun();
  // The word "area" also stands in a comment, in a string and in a Markdown file. None of these
  // may turn up as a result of its own.
  const files = {
    "shape.ts": "// area is not this\nexport class Shape {\n  area() { return 'area'; }\n}\nnew Shape().area();\n",
    "shape.py": "class Shape:\n    def area(self):\n        return 1\n",
    "shape.go": "package shape\n\nfunc (s Shape) area() int { return 1 }\n",
    "shape.cpp": "int Shape::area() { return 1; }\nstruct Shape other;\n",
    "notes.md": "area\n",
  };
  for (const [name, text] of Object.entries(files)) await writeFile(join(folder, name), text);
  // The dotted query has to find the C++ form `Shape::area` and the Go method with its receiver
  // too. The answer is in order of path, not in the order in which the files were written.
  expect((await call("SymbolSearch", { query: "Shape.area" })).text).toBe(
    `Definitions:
shape.cpp:1: int Shape::area() { return 1; }
shape.go:3: func (s Shape) area() int { return 1 }
shape.py:2: def area(self):
shape.ts:3: area() { return 'area'; }

References:
shape.ts:5: new Shape().area();`,
  );
  // Part of a name in lower case is enough. The kind leaves out the references with their heading,
  // and the path leaves out the other languages.
  expect((await call("SymbolSearch", { query: "shap", kind: "definition", path: "shape.py" })).text).toBe(
    "Definitions:\nshape.py:1: class Shape:",
  );
});

test("code of one shape is rewritten wherever it stands", async () => {
  const { call, folder } = await toolRun();
  await mkdir(join(folder, "tests"));
  // The first call runs over two lines and has a comma inside `f(1, 2)`, so splitting at the first
  // comma would give wrong arguments. The "ü" takes two bytes in UTF-8, which would show a mix-up
  // of byte and character positions.
  await writeFile(join(folder, "tests/a.py"), "assert_equal(f(1,\n  2), 'ü')\nassert_equal(x, y)\n");
  const rewrite = { pattern: "assert_equal($A, $B)", rewrite: "assert $A == $B", language: "python" };
  expect((await call("StructuralEdit", rewrite)).text).toBe("Changed places by file:\ntests/a.py: 2");
  // The line break inside the first argument must survive the rewrite.
  expect((await call("Read", { path: "tests/a.py" })).text).toBe("1\tassert f(1,\n2\t  2) == 'ü'\n3\tassert x == y");
  // Both places were rewritten before, so the same pattern now finds nothing.
  expect((await call("StructuralEdit", rewrite)).text).toBe("No code has this shape.");
});

/** Speaks as little of the protocol as a server can: the word "wrong" is an error. */
const LANGUAGE_SERVER = `#!/usr/bin/env node
const say = (message) => {
  const body = JSON.stringify({ jsonrpc: "2.0", ...message });
  process.stdout.write("Content-Length: " + Buffer.byteLength(body) + "\\r\\n\\r\\n" + body);
};
let input = "";
process.stdin.setEncoding("utf8").on("data", (chunk) => {
  input += chunk;
  for (let found; (found = /^Content-Length: (\\d+)\\r\\n\\r\\n/.exec(input)) && input.length >= found[0].length + +found[1]; ) {
    const { id, method, params } = JSON.parse(input.slice(found[0].length, found[0].length + +found[1]));
    input = input.slice(found[0].length + +found[1]);
    if (method === "initialize") say({ id, result: { capabilities: {} } });
    if (method !== "textDocument/didOpen") continue;
    const { uri, text } = params.textDocument;
    const diagnostics = text.split("\\n").flatMap((line, at) => (line.includes("wrong")
      ? [{ range: { start: { line: at, character: line.indexOf("wrong") } }, severity: 1, message: "This is wrong." }] : []));
    say({ method: "textDocument/publishDiagnostics", params: { uri, diagnostics } });
  }
});
`;

test("the project's own language server tells of errors in what was changed", async () => {
  const { call, folder } = await toolRun();
  await mkdir(join(folder, "node_modules/.bin"), { recursive: true });
  // The script is started as a program, hence the executable bits and its first line, which names
  // node.
  await writeFile(join(folder, "node_modules/.bin/gopls"), LANGUAGE_SERVER, { mode: 0o755 });
  await call("Write", { path: "my code/a.go", content: "package a\nvar x wrong\n" });
  expect((await call("Diagnose", {})).text).toBe("my code/a.go:2:7: error: This is wrong.");
  await call("Edit", { path: "my code/a.go", oldString: "wrong", newString: "int" });
  // The server looks at the text only when a document is opened, so the corrected content has to
  // reach it that way.
  expect((await call("Diagnose", {})).text).toBe("No errors or warnings in my code/a.go.");
  expect((await call("Diagnose", { paths: ["a.txt"] })).text).toBe("There is no language server for a.txt.");
});

test("Ruby's language server is found where the sandbox installs it", async () => {
  // A home of its own keeps the test apart from whatever is installed for the user who runs it.
  const HOME = await temporaryFolder();
  const { call } = await toolRun({ environment: { HOME } });
  const bin = join(HOME, ".local/share/tarn/lsp/ruby/bin");
  await mkdir(bin, { recursive: true });
  await writeFile(join(bin, "ruby-lsp"), LANGUAGE_SERVER, { mode: 0o755 });
  await call("Write", { path: "a.rb", content: "wrong\n" });
  // Nothing was put into the project's `node_modules/.bin` this time, so the answer has to come
  // from the server under HOME.
  expect((await call("Diagnose", {})).text).toBe("a.rb:1:1: error: This is wrong.");
});
