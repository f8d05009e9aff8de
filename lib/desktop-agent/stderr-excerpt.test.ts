import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { stderrExcerpt } from "./stderr-excerpt.ts";

async function excerptOf(text: string): Promise<string | null> {
  const path = join(await temporaryFolder(), "stderr.log");
  writeFileSync(path, text);
  return stderrExcerpt(path);
}

test("an excerpt is the readable end of the log", async () => {
  expect(stderrExcerpt("/nowhere/stderr.log")).toBeNull();
  expect(await excerptOf("\n \n")).toBeNull();
  expect(await excerptOf("\u001b[31mCould  not\u001b[0m read\r\n\n\tthe file\n")).toBe("Could not read | the file");
  const cut = await excerptOf(`${"word ".repeat(100)}end`);
  expect([cut!.length, cut!.slice(0, 1), cut!.slice(-8)]).toEqual([300, "…", "word end"]);
});

test("a line that the log's end cuts is left out", async () => {
  const last = "\nlast line";
  expect(await excerptOf(`a${".".repeat(4_095 - last.length)}${last}`)).toMatch(/\.\.\. \| last line$/);
  expect(await excerptOf(`a${".".repeat(4_096 - last.length)}${last}`)).toBe("last line");
  expect(await excerptOf("-".repeat(5_000))).toBeNull();
});

test.each([
  ["-----BEGIN RSA PRIVATE KEY-----\nMII/+a1\n-----END RSA PRIVATE KEY-----\nok", "[private key omitted] | ok"],
  ["-----BEGIN PRIVATE KEY-----\nMII/+a1", "[private key omitted]"],
  ["MII/+a1\n-----END PRIVATE KEY-----\nok", "[private key omitted] | ok"],
  [`{"apiKey": "a \\" b", "n": 1}`, `{"apiKey": "[credential omitted]", "n": 1}`],
  ["db_password='a b", `db_password="[credential omitted]"`],
  ["GITHUB_TOKEN=a b c\nok", "GITHUB_TOKEN=[credential omitted] | ok"],
  ["at https://me:a@b@host/x", "at https://me:[credential omitted]@host/x"],
  ["the secret: abc is", "the secret: [REDACTED] is"],
  ["authorization: bearer a.b-c", "authorization: bearer [REDACTED]"],
  ["x-token: Bearer abc", "x-token: [REDACTED] [REDACTED]"],
  ["id abcdefghijklmnopqrstuvw1 here", "id [REDACTED] here"],
  ["abcdefghijklmnopqrstuvwxyz", "abcdefghijklmnopqrstuvwxyz"],
])("%j is shown as %j", async (text, shown) => {
  expect(await excerptOf(text)).toBe(shown);
});
