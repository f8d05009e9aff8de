import { isUtf8 } from "node:buffer";
import { foldedName } from "#shared/workspace/folded-name.ts";
import { MAIN_FILE, type SkillFiles, SkillImportRefused } from "./skill.ts";

const MAX_SKILL_FILES = 100;
export const MAX_SKILL_FILE_BYTES = 512 * 1_024;
const MAX_SKILL_BYTES = 2 * 1_024 ** 2;
const MAX_SKILL_DEPTH = 6;

/** What was read, and the paths of what was left out: hidden files, and those that hold no text. */
export type SkillFolder = { files: SkillFiles; skipped: string[] };

type FoundFile = {
  path: string;
  size: number;
  /** Its first bytes, as many as tell whether it holds text. */
  begin(): Promise<Buffer>;
  read(): Promise<Buffer>;
};

export const BEGINNING_BYTES = 4_096;

/**
 * The files of a skill on their way into the library. Texts that are too much are refused before they are read; what is no
 * text counts nothing.
 */
export class FoundFiles {
  readonly skipped: string[] = [];
  readonly #source: "folder" | "archive";
  readonly #files: FoundFile[] = [];
  readonly #names = new Map<string, string>();

  constructor(source: "folder" | "archive") {
    this.#source = source;
  }

  /** Checks a folder inside that of the skill. */
  enter(path: string): void {
    if (path.split("/").length > MAX_SKILL_DEPTH)
      throw new SkillImportRefused(
        `${path} is nested more than ${MAX_SKILL_DEPTH} folders deep. Is this the skill's own folder?`,
      );
  }

  add(file: FoundFile): void {
    const { path } = file;
    if (this.#files.length === MAX_SKILL_FILES)
      throw new SkillImportRefused(
        `That ${this.#source} has more than ${MAX_SKILL_FILES} files, the most a skill can have. Is this the skill's own folder?`,
      );
    // They are one file on a Mac's disk, where one would take the place of the other.
    const twin = this.#names.get(foldedName(path));
    if (twin !== undefined)
      throw new SkillImportRefused(`${twin} and ${path} are one file on a Mac. Rename or remove one of them.`);
    this.#names.set(foldedName(path), path);
    this.#files.push(file);
  }

  async read(): Promise<SkillFolder> {
    const main = this.#files.find(({ path }) => foldedName(path) === foldedName(MAIN_FILE));
    if (!main) throw new SkillImportRefused(this.#noMainFile());
    const files = new Map<string, string>();
    let size = 0;
    for (const file of this.#files) {
      const { path } = file;
      const isTooLarge = file.size > MAX_SKILL_FILE_BYTES;
      if ((isTooLarge || size + file.size > MAX_SKILL_BYTES) && file !== main && !beginsText(await file.begin())) {
        this.skipped.push(path);
        continue;
      }
      if (isTooLarge) throw tooLarge(path);
      this.#assertFits(size + file.size);
      const bytes = await file.read();
      // It may have grown since it was found.
      this.#assertFits(size + bytes.length);
      const text = isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : null;
      if (file === main) {
        if (text === null) throw new SkillImportRefused("SKILL.md is not a UTF-8 text file.");
        if (text.trim() === "") throw new SkillImportRefused("SKILL.md is empty.");
      }
      if (text === null) {
        this.skipped.push(path);
        continue;
      }
      size += bytes.length;
      files.set(file === main ? MAIN_FILE : path, text);
    }
    return { files, skipped: this.skipped };
  }

  #assertFits(size: number): void {
    if (size > MAX_SKILL_BYTES)
      throw new SkillImportRefused(
        `That ${this.#source} holds more than ${MAX_SKILL_BYTES / 1_024 ** 2} MB, the most a skill can be.`,
      );
  }

  #noMainFile(): string {
    const first = this.#source === "archive" ? "Unpack it and choose" : "Choose";
    return `That ${this.#source} has no SKILL.md at its top level. ${first} the folder that contains the skill's SKILL.md.`;
  }
}

function beginsText(bytes: Buffer): boolean {
  try {
    // The last character may be cut.
    new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: true });
    return !bytes.includes(0);
  } catch {
    return false;
  }
}

export const tooLarge = (path: string) =>
  new SkillImportRefused(`${path} is larger than ${MAX_SKILL_FILE_BYTES / 1_024} KB, the most a skill file can be.`);

export const linkFound = (path: string) =>
  new SkillImportRefused(
    `${path} is a symbolic link. Skills can't contain links; copy the file into the folder instead.`,
  );

export const notRegular = (path: string) => new SkillImportRefused(`${path} is not a regular file.`);
