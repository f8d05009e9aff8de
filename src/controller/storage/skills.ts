/*
 * Joins two sources into one library: skills copied into the database and those built into the
 * application. The prefix of a ref tells them apart; after it comes the row's id for an imported
 * skill and the slug for a built-in one. Whether a skill is on stands in a separate table keyed by
 * ref, because built-in skills have no row of their own. Single skills are looked up in the merged
 * list, which carries no file texts; those are fetched separately for reading and for runs.
 */
import { randomUUID } from "node:crypto";
import type { LocalSkill, LocalSkillContent, LocalSkillImport } from "#ipc/skills.ts";
import { LOCAL_SKILL_LIMIT, MAX_SKILL_PATHS, SKILL_PATH_MAX } from "#ipc/skills.ts";
import { FIRST_PARTY_SKILLS } from "#lib/skills-library/first-party-skills.ts";
import { importSkill } from "#lib/skills-library/import-skill.ts";
import { MAIN_FILE, type Skill, type SkillFiles, SkillImportRefused } from "#lib/skills-library/skill.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";

const LIBRARY_FULL = `You can keep up to ${LOCAL_SKILL_LIMIT} skills. Remove one first.`;
/**
 * Starts the ref of every imported skill. The list puts it before the id, and removal and file
 * lookup cut it off again by its length.
 */
const UPLOAD = "upload:";

/** The skills that agents are offered: those that the person imported, and those of the application. */
export class Skills {
  readonly #database: Database;
  readonly #sqlite: Connection;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
  }

  /** The imported ones first, in the order in which they came. */
  list(): LocalSkill[] {
    const imported = this.#sqlite
      .prepare(
        `SELECT '${UPLOAD}' || id AS ref, 'upload' AS origin, slug, name, description, file_count AS fileCount,
                byte_size AS byteSize, source_path AS sourcePath, updated_at AS updatedAt
         FROM skills ORDER BY created_at, id`,
      )
      .all() as Omit<LocalSkill, "enabled" | "enabledByDefault">[];
    // These take the same shape as the rows above, with count and size worked out from the files
    // in memory.
    const builtIn = FIRST_PARTY_SKILLS.map(({ slug, name, description, files }) => ({
      ref: `first-party:${slug}`,
      origin: "first-party" as const,
      slug,
      name,
      description,
      fileCount: files.size,
      byteSize: byteSizeOf(files),
      sourcePath: null,
      updatedAt: null,
    }));
    const choices = new Map(
      this.#sqlite
        .prepare("SELECT skill_ref AS ref, enabled FROM skill_preferences")
        .all()
        .map(({ ref, enabled }) => [ref, enabled === 1]),
    );
    return [...imported, ...builtIn].map((skill) => {
      // A skill without a recorded choice is on, so an import has no preference to write.
      return { ...skill, enabled: choices.get(skill.ref) ?? true, enabledByDefault: true };
    });
  }

  get(ref: string): LocalSkill {
    const skill = this.list().find((skill) => skill.ref === ref);
    if (!skill) throw new Error("That skill is no longer in your library.");
    return skill;
  }

  /** Copies a skill out of a folder or a zip archive, which is not looked at again. */
  async importFolder(path: string): Promise<LocalSkillImport> {
    // Refuses a full library before anything is read from the path. This cannot replace the check
    // in the transaction, since other imports may finish while this one is awaited.
    this.#assertRoom();
    const { skill, skipped } = await importSkill(path);
    const { slug, name, description, files } = skill;
    if (FIRST_PARTY_SKILLS.some((builtIn) => builtIn.slug === slug))
      throw new SkillImportRefused(
        `"${slug}" is the name of a built-in skill. Rename it in SKILL.md, then import it again.`,
      );
    const id = randomUUID();
    // Room and slug are checked together with the insert. Of two imports of one slug that overlap,
    // the later to arrive here finds the other's row and is refused.
    this.#database.transaction(() => {
      this.#assertRoom();
      if (this.#sqlite.prepare("SELECT 1 FROM skills WHERE slug = ?").get(slug))
        throw new SkillImportRefused(
          `A skill named "${slug}" is already in your library. Remove it first to import this version.`,
        );
      this.#sqlite
        .prepare(
          `INSERT INTO skills (id, slug, name, description, files_json, file_count, byte_size, source_path, created_at,
                               updated_at)
           VALUES (:id, :slug, :name, :description, :files, :count, :size, :path, :now, :now)`,
        )
        .run({
          id,
          slug,
          name,
          description,
          files: JSON.stringify([...files]),
          count: files.size,
          size: byteSizeOf(files),
          path,
          now: new Date().toISOString(),
        });
    });
    // Reading the skill back gives the reply the same shape as an entry of the list, its on state
    // included.
    return { skill: this.get(`${UPLOAD}${id}`), skipped: shownPaths(skipped) };
  }

  setEnabled(ref: string, enabled: boolean): LocalSkill {
    // Throws for an unknown ref before a preference could be stored for a skill that does not
    // exist.
    this.get(ref);
    this.#sqlite
      .prepare(
        `INSERT INTO skill_preferences (skill_ref, enabled, updated_at) VALUES (?, ?, ?)
         ON CONFLICT (skill_ref) DO UPDATE SET enabled = excluded.enabled, updated_at = excluded.updated_at`,
      )
      .run(ref, Number(enabled), new Date().toISOString());
    return this.get(ref);
  }

  /** Tells whether there was one to remove. */
  remove(ref: string): boolean {
    if (!ref.startsWith(UPLOAD)) throw new Error("Built-in skills can be turned off, not removed.");
    // Both deletions take effect together or not at all, so a removed skill leaves no preference
    // behind. Only the skill's own row decides the answer.
    return this.#database.transaction(() => {
      this.#sqlite.prepare("DELETE FROM skill_preferences WHERE skill_ref = ?").run(ref);
      return this.#sqlite.prepare("DELETE FROM skills WHERE id = ?").run(ref.slice(UPLOAD.length)).changes === 1;
    });
  }

  read(ref: string): LocalSkillContent {
    const skill = this.get(ref);
    const files = this.#filesOf(skill);
    const { slug, name } = skill;
    // The content is the whole main file, or an empty text if there is none, while the list of
    // paths may be shortened.
    return { ref, slug, name, content: files.get(MAIN_FILE) ?? "", files: shownPaths([...files.keys()]) };
  }

  /**
   * The skills of a run: those that are on, and those that its prompt names. Those of the person's home folder follow,
   * but for the names that the library has, so that one switched off there stays off.
   */
  forRun(invoked: readonly string[], homeSkills: readonly Skill[]): Skill[] {
    const library = this.list();
    // This includes the skills that are off. If `hats` is off here and also lies in the home
    // folder, a run gets neither; if its prompt names `hats`, it gets the library's.
    const taken = new Set(library.map(({ slug }) => slug));
    return [
      ...library
        .filter(({ enabled, slug }) => enabled || invoked.includes(slug))
        .map((skill) => {
          const { slug, name, description } = skill;
          return { slug, name, description, files: this.#filesOf(skill) };
        }),
      ...homeSkills.filter(({ slug }) => !taken.has(slug)),
    ];
  }

  /**
   * Expects a skill taken from the current list: both lookups rely on finding it.
   */
  #filesOf({ ref, slug }: LocalSkill): SkillFiles {
    if (!ref.startsWith(UPLOAD)) return FIRST_PARTY_SKILLS.find((skill) => skill.slug === slug)!.files;
    const row = this.#sqlite
      .prepare("SELECT files_json AS files FROM skills WHERE id = ?")
      .get(ref.slice(UPLOAD.length)) as { files: string };
    // The files are stored as a list of pairs, which keeps their order even for a name such as
    // `10`.
    return new Map(JSON.parse(row.files) as [path: string, text: string][]);
  }

  /**
   * With a limit of 200, a library of 199 has room for one more and one of 200 has none.
   */
  #assertRoom(): void {
    const { count } = this.#sqlite.prepare("SELECT count(*) AS count FROM skills").get() as { count: number };
    if (count >= LOCAL_SKILL_LIMIT) throw new SkillImportRefused(LIBRARY_FULL);
  }
}

/**
 * Counts UTF-8 bytes rather than characters: `é` has a length of 1 but adds 2.
 */
function byteSizeOf(files: SkillFiles): number {
  return [...files.values()].reduce((size, text) => size + Buffer.byteLength(text), 0);
}

/** As many as the window takes. */
function shownPaths(paths: readonly string[]): string[] {
  return paths.slice(0, MAX_SKILL_PATHS).map((path) => path.slice(0, SKILL_PATH_MAX));
}
