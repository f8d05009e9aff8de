/*
 * Follows files from a composer into a sent prompt and back. Markers in the text become bracketed
 * names on sending, and those names become markers with new ids on restoring. Both directions
 * number files by kind, so the list and its media types have to agree.
 */
import { expect, test } from "vitest";
import { composerPrompt } from "./composer-prompt.ts";
import { mediaTypeFromFileName } from "./media-types.ts";
import { attachmentLabel, attachmentMarker, type PromptFile, storedPromptFiles } from "./prompt-files.ts";

const record = (id: string, mediaType: string, filename: string): PromptFile => ({
  id,
  type: "file",
  url: "data:;base64,YQ==",
  mediaType,
  filename,
  file: new File(["a"], filename),
});

test("files are numbered among those of their kind", () => {
  const files = [
    record("a", "image/png", "a.png"),
    record("b", "application/json", "b.json"),
    record("c", "image/png", ""),
  ];
  // JSON counts as text, and an empty filename is shown as "attachment". The second picture is
  // Image 2 although it stands third in the list.
  expect(files.map((file) => attachmentLabel(file, files))).toEqual([
    "Image 1: a.png",
    "Text 1: b.json",
    "Image 2: attachment",
  ]);
  // A file outside the list has index -1, which makes number 0 and falls back to 1.
  expect(attachmentLabel(record("d", "", "d"), files)).toBe("File 1: d");
});

test("a sent prompt names its files in words, and gets its markers back with them", async () => {
  const files = [record("a", "", "a.ts"), record("b", "image/png", "b.png")];
  const sent = composerPrompt({
    text: ` See ${attachmentMarker("b")}, ${attachmentMarker("a")} and ${attachmentMarker("gone")} `,
    files,
  })!;
  // The text keeps the order of its markers, the attachments that of the list. The empty type of
  // a.ts is filled in from its name first, or its label would be File 1. A marker without a file
  // stays as it is.
  expect(sent).toEqual({
    text: "See [Image 1: b.png], [Text 1: a.ts] and {{attachment:gone}}",
    attachments: [
      { filename: "a.ts", mediaType: "text/plain", byteSize: 1, url: files[0]!.url },
      { filename: "b.png", mediaType: "image/png", byteSize: 1, url: files[1]!.url },
    ],
  });

  const restored = storedPromptFiles({ text: sent.text, attachments: sent.attachments! });
  const [first, second] = restored.files.map(({ id }) => attachmentMarker(id));
  expect(restored.text).toBe(`See ${second}, ${first} and {{attachment:gone}}`);
  expect(await restored.files[1]!.file!.text()).toBe("a");
});

test("files alone are a prompt, blank text is none", () => {
  expect(composerPrompt({ text: " ", files: [record("a", "", "a")] })?.text).toBe("Please review the attached file.");
  expect(composerPrompt({ text: " \n", files: [] })).toBeNull();
});

// Base64 is recognised in either case, other data URLs are percent-decoded, and an address that is
// no data URL leaves the file undefined.
test.each([
  ["data:text/plain,a%20b", "a b"],
  ["data:text/plain;BASE64,YSBi", "a b"],
  ["https://example.com/a", undefined],
])("the content of %s", async (url, content) => {
  const { files } = storedPromptFiles({ text: "", attachments: [{ url, filename: "a", mediaType: "text/plain" }] });
  expect(await files[0]!.file?.text()).toBe(content);
  expect(files[0]!.url).toBe(url);
});

test.each([
  ["a.PNG", "image/png"],
  ["trace.har", "application/json"],
  ["compose.yml", "application/yaml"],
  ["main.rs", "text/plain"],
  ["Makefile", "application/octet-stream"],
])("%s most likely holds %s", (name, type) => expect(mediaTypeFromFileName(name)).toBe(type));
