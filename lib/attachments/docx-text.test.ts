/*
 * Follows a Word file from its archive to the plain text a model receives, then tests the reading
 * of the XML by itself. Archives that yield no text must give a note instead of an error, and
 * hostile or odd markup must not cost excessive time.
 */
import { expect, test } from "vitest";
import { processorTime } from "#test/processor-time.ts";
import { zipOf } from "#test/zip.ts";
import { base64DataUrl } from "./base64-data-url.ts";
import { DOCX_MEDIA_TYPE, documentXmlToText } from "./docx-text.ts";
import { materializeAttachmentForModel } from "./model-attachment.ts";

const PLACEHOLDER = '[Could not extract text from Word document "Plan.docx".]';

async function textOf(archive: Buffer) {
  const logged: string[] = [];
  // The parameter after the type checks that a Word file is still recognised when its media type
  // carries one.
  const file = { filename: "Plan.docx", mediaType: `${DOCX_MEDIA_TYPE}; v=1`, byteSize: archive.length };
  const url = base64DataUrl(DOCX_MEDIA_TYPE, archive);
  const { url: textUrl, ...rest } = await materializeAttachmentForModel({ ...file, url }, (message) =>
    logged.push(message),
  );
  const body = Buffer.from(textUrl.replace("data:text/plain;base64,", ""), "base64");
  // Name stays, but type and size must describe the text that replaces the archive.
  expect(rest).toEqual({ filename: "Plan.docx", mediaType: "text/plain", byteSize: body.length });
  return { text: body.toString(), logged: logged.length };
}

test("a model gets the text of a Word document", async () => {
  // "&amp;lt;" must come out as "&lt;": entities are decoded once, and the result is not decoded
  // again.
  const xml = '<w:document><w:p w:id="1"><w:r><w:t>Größe &lt; 3 &amp;lt; &#x1F600;</w:t></w:r></w:p></w:document>';
  expect(await textOf(zipOf("word/document.xml", xml))).toEqual({ text: "Größe < 3 &lt; 😀", logged: 0 });
});

// The number is how many messages are logged. An archive that opens but holds no text is no
// failure and logs none; one that cannot be unpacked, or unpacks to more than is allowed or
// claimed, logs one.
test.each([
  ["an archive without a document", zipOf("word/styles.xml", "<w:p>a</w:p>"), 0],
  ["a document without text", zipOf("word/document.xml", "<w:p/>"), 0],
  ["an empty document", zipOf("word/document.xml", ""), 0],
  ["no archive", Buffer.from("PK"), 1],
  ["a document that unpacks to far more", zipOf("word/document.xml", Buffer.alloc(33 * 1_024 * 1_024, "a")), 1],
  ["one that hides how much it is", zipOf("word/document.xml", "a".repeat(1_000_000), { claimedSize: 10 }), 1],
])("%s gives a model a note in place of the text", async (_name, archive, logged) => {
  expect(await textOf(archive)).toEqual({ text: PLACEHOLDER, logged });
});

// Several empty paragraphs shrink to one blank line, and `w:tabs` is not taken for a tab. An empty
// `w:instrText` must not swallow the "c" behind it. Deleted and moved-away text is left out, so a
// change from 100 to 250 reads "250 EUR". Unknown named entities stay as written, while impossible
// numeric ones vanish, such as x110000, one past the last Unicode character.
test.each([
  ["<w:p><w:t>a</w:t></w:p><w:p/><w:p w:x='1'/><w:p/><w:p><w:pPr/>b</w:p>", "a\n\nb"],
  ["1<w:tab/>2<w:tab w:x='1'></w:tab>3<w:tabs>4</w:tabs>", "1\t2\t34"],
  ["a \t <w:br/>b<w:cr w:x='1'/>c", "a\nb\nc"],
  ["a<w:instrText xml:space='preserve'> PAGE\n</w:instrText>b<w:instrText/>c<w:instrText>d</w:instrText>", "abc"],
  ["<w:del><w:delText>100</w:delText></w:del><w:ins><w:t>250</w:t></w:ins> EUR", "250 EUR"],
  ["<w:moveFrom><w:p><w:t>a</w:t></w:p></w:moveFrom><w:moveTo>a</w:moveTo>", "a"],
  ["<mc:Choice><w:p>box</w:p></mc:Choice><mc:Fallback><w:p>box</w:p></mc:Fallback>", "box"],
  ["&quot;&apos;&gt;&#65;&#x42;&nbsp;&#x110000;&#-1;&#z; R&D", "\"'>AB&nbsp; R&D"],
])("%s reads %j", (xml, text) => {
  expect(documentXmlToText(xml)).toBe(text);
});

test.each(["<w:instrText>", "<", "<w:tab ", "<w:p ", " ", "\n", "&#1"])(
  "a document of nothing but %j is read in time that grows with its length",
  (piece) => {
    // About four million characters of openings that are never closed. A pattern that searched to
    // the end of the text from each of them would take quadratic time and miss the bound.
    const text = `a${piece.repeat(4_000_000 / piece.length)}b`;
    expect(processorTime(() => documentXmlToText(text))).toBeLessThan(2_000);
  },
);
