import { text } from "node:stream/consumers";
import { fromBufferPromise } from "yauzl";
import type { Log } from "../log.ts";
import { parseBase64DataUrl } from "./base64-data-url.ts";

export const DOCX_MEDIA_TYPE = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

const DOCUMENT_ENTRY = "word/document.xml";
/** A file of a few megabytes can unpack to gigabytes. A book of a thousand pages stays below this. */
const MAX_DOCUMENT_BYTES = 32 * 1_024 * 1_024;

export function isDocxMediaType(mediaType: string): boolean {
  return mediaType.toLowerCase().split(";")[0]!.trim() === DOCX_MEDIA_TYPE;
}

/** The text of a Word document in a data URL; null when there is none to be had. */
export async function extractDocxText(dataUrl: string, log: Log): Promise<string | null> {
  const data = parseBase64DataUrl(dataUrl);
  if (!data) return null;
  try {
    const xml = await readDocument(Buffer.from(data.payload, "base64"));
    return (xml && documentXmlToText(xml)) || null;
  } catch (error) {
    log("failed to extract text from a .docx attachment evt=docx.extract_failed", error);
    return null;
  }
}

async function readDocument(archive: Buffer): Promise<string | null> {
  const zip = await fromBufferPromise(archive);
  for await (const entry of zip.eachEntry()) {
    if (entry.fileName !== DOCUMENT_ENTRY) continue;
    // The stream breaks off when more comes than the entry claims.
    if (entry.uncompressedSize > MAX_DOCUMENT_BYTES) throw new Error("The document is too large.");
    return text(await zip.openReadStreamPromise(entry));
  }
  return null;
}

/** The text that a Word document's main part shows, one line for each paragraph. */
export function documentXmlToText(xml: string): string {
  const breaks = /<w:(?:br|cr)(?=[\s/>])[^<>]*>|<\/w:p\s*>|<w:p(?:\s[^<>]*)?\/>/g;
  const marked = withoutHidden(xml)
    .replace(/<w:tab(?=[\s/>])[^<>]*>/g, "\t")
    .replace(breaks, "\n");
  return decodeXmlEntities(withoutTags(marked))
    .replace(/(?<![ \t])[ \t]+\n/g, "\n")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** The codes of fields, what was deleted or moved away, and doubles for old programs: held, but not shown. */
const HIDDEN = /<(\/?)(?:w:instrText|w:delText|w:moveFrom|mc:Fallback)(?=[\s/>])[^<>]*>/g;

function withoutHidden(xml: string): string {
  const kept: string[] = [];
  let depth = 0;
  let from = 0;
  for (const { 0: tag, 1: closing, index } of xml.matchAll(HIDDEN)) {
    if (tag.endsWith("/>")) continue;
    if (depth === 0) kept.push(xml.slice(from, index));
    depth = Math.max(0, depth + (closing ? -1 : 1));
    if (depth === 0) from = index + tag.length;
  }
  return depth === 0 ? kept.join("") + xml.slice(from) : kept.join("");
}

/** One pattern for whole tags would search the rest of the text for every opening that has no end. */
function withoutTags(text: string): string {
  const pieces = text.split(">");
  const rest = pieces.pop()!;
  const kept = pieces.map((piece) => {
    const start = piece.indexOf("<");
    return start === -1 ? `${piece}>` : piece.slice(0, start);
  });
  return kept.join("") + rest;
}

const NAMED_ENTITIES: Record<string, string> = { amp: "&", lt: "<", gt: ">", quot: '"', apos: "'" };

/** Decodes the references of XML, each once. Unknown names stay as they are. */
function decodeXmlEntities(text: string): string {
  return text.replace(/&(?:#([^&;\s]{1,16})|([a-z]+));/g, (reference, number?: string, name?: string) =>
    number === undefined
      ? (NAMED_ENTITIES[name!] ?? reference)
      : safeFromCodePoint(Number(number.replace(/^x/i, "0x"))),
  );
}

function safeFromCodePoint(code: number): string {
  return Number.isInteger(code) && code >= 0 && code <= 0x10ffff ? String.fromCodePoint(code) : "";
}
