import { readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import type { Log } from "#lib/log.ts";
import { describeSkillFolder } from "#lib/skills-library/describe-skill-folder.ts";
import { readSkillFolder } from "#lib/skills-library/read-skill-folder.ts";
import type { Skill } from "#lib/skills-library/skill.ts";

const MOST_SKILLS = 200;

/** The skills in a folder of the person's, as it was when it was last read. */
export class HomeSkills {
  readonly #dir: string | null;
  readonly #log: Log;
  readonly #toldOf = new Set<string>();
  #skills: readonly Skill[] = [];
  #reading: Promise<void> | null = null;

  constructor(dir: string | null, log: Log) {
    this.#dir = dir;
    this.#log = log;
  }

  list(): readonly Skill[] {
    return this.#skills;
  }

  /** Reads the folder again. Calls that overlap share one reading. */
  refresh(): Promise<void> {
    this.#reading ??= this.#read().finally(() => {
      this.#reading = null;
    });
    return this.#reading;
  }

  async #read(): Promise<void> {
    const dir = this.#dir;
    if (dir === null) return;
    const names = await readdir(dir).catch(() => []);
    const skills = new Map<string, Skill>();
    for (const name of names.sort((a, b) => a.localeCompare(b))) {
      if (name.startsWith(".")) continue;
      if (skills.size === MOST_SKILLS) break;
      try {
        // Programs that install skills often put links here.
        const skill = describeSkillFolder(await readSkillFolder(await realpath(join(dir, name))), name);
        if (!skills.has(skill.slug)) skills.set(skill.slug, skill);
      } catch (error) {
        if (!this.#toldOf.has(name)) this.#log(`The skill folder ${name} in ${dir} was left out.`, error);
        this.#toldOf.add(name);
      }
    }
    this.#skills = [...skills.values()];
  }
}
