/*
 * Finds the icon, download label and type name for a document. The ending of its name is looked up
 * first, then its content type is translated into an extension and looked up in the same table,
 * and a general file kind is the last resort, so there is a result for any input.
 */
import {
  PhFile,
  PhFileArchive,
  PhFileCode,
  PhFileCsv,
  PhFileDoc,
  PhFileMd,
  PhFilePdf,
  PhFilePpt,
  PhFileText,
  PhFileXls,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { LocalProducedAttachment } from "#ipc/artifacts.ts";

type DocumentKind = { icon: Component; label: string; type: string };

const kind = (icon: Component, download: string, type: string): DocumentKind => ({
  icon,
  label: `Download ${download}`,
  type,
});
const SPREADSHEET = kind(PhFileXls, "spreadsheet", "Spreadsheet");
const YAML = kind(PhFileCode, "YAML", "YAML");
const OTHER = kind(PhFile, "file", "File");

/**
 * Keys are lower case and have no dot, so an extension must be brought into that form before the
 * lookup.
 */
const KINDS: Readonly<Record<string, DocumentKind>> = {
  pdf: kind(PhFilePdf, "PDF", "PDF"),
  csv: kind(PhFileCsv, "CSV", "CSV"),
  tsv: kind(PhFileCsv, "TSV", "TSV"),
  xlsx: SPREADSHEET,
  xls: SPREADSHEET,
  docx: kind(PhFileDoc, "document", "Word document"),
  pptx: kind(PhFilePpt, "slides", "Slides"),
  zip: kind(PhFileArchive, "ZIP", "ZIP archive"),
  md: kind(PhFileMd, "Markdown", "Markdown"),
  json: kind(PhFileCode, "JSON", "JSON"),
  jsonl: kind(PhFileCode, "JSONL", "JSONL"),
  xml: kind(PhFileCode, "XML", "XML"),
  yaml: YAML,
  yml: YAML,
  sql: kind(PhFileCode, "SQL", "SQL"),
  txt: kind(PhFileText, "text", "Text"),
  log: kind(PhFileText, "log", "Log"),
};
/**
 * Each value must be a key of the table above, or the content type falls through to the general
 * kind.
 */
const EXTENSIONS: Readonly<Record<string, string>> = {
  "application/pdf": "pdf",
  "text/csv": "csv",
  "application/json": "json",
  "application/zip": "zip",
  "text/plain": "txt",
};

/** "report.xlsx" in two, so that a long name can be cut and its ending stays. */
export function splitFileName(name: string): { stem: string; ending: string } {
  // Only the last dot counts: "data.tar.gz" gives "data.tar" and ".gz". A name whose only dot
  // comes first, such as ".env", has no ending.
  const dot = name.lastIndexOf(".");
  return dot > 0 ? { stem: name.slice(0, dot), ending: name.slice(dot) } : { stem: name, ending: "" };
}

/**
 * The check for own keys keeps an extension such as "constructor" from returning an inherited
 * member.
 */
const kindOf = (extension: string) => (Object.hasOwn(KINDS, extension) ? KINDS[extension] : undefined);

/** What a document is, by its name, or by its content type where the name does not tell. */
export function documentKind({ title, contentType }: Pick<LocalProducedAttachment, "title" | "contentType">) {
  const byName = kindOf(
    splitFileName(title ?? "")
      .ending.slice(1)
      .toLowerCase(),
  );
  // Parameters are cut off, so "text/plain; charset=utf-8" becomes "text/plain".
  const [type] = (contentType ?? "").toLowerCase().split(/\s*;/);
  return byName ?? kindOf(EXTENSIONS[type!] ?? "") ?? OTHER;
}
