import { homedir } from "node:os";
import { resolve } from "node:path";
import type { Log } from "#lib/log.ts";
import { extractInvokedSkillSlugs } from "#lib/skills-library/invoked-skills.ts";
import type { Skill } from "#lib/skills-library/skill.ts";
import type { Skills } from "../../storage/skills.ts";
import { HomeSkills } from "./home-skills.ts";

/** Where people keep skills for all their agents. */
export const homeSkillsDir = (home = homedir()): string => resolve(home, ".agents/skills");

/** Which skills a run is offered: those of the library and those of the person's home folder. */
export class RunSkills {
  readonly #skills: Skills;
  readonly #home: HomeSkills;
  readonly #log: Log;

  constructor({ skills, homeDir, log }: { skills: Skills; homeDir: string | null; log: Log }) {
    this.#skills = skills;
    this.#home = new HomeSkills(homeDir, log);
    this.#log = log;
  }

  /** For a run that begins: what changed in the home folder since the last one counts. */
  async prepare(prompt: string): Promise<Skill[]> {
    await this.#home.refresh();
    return this.forPrompt(prompt);
  }

  forPrompt(prompt: string): Skill[] {
    try {
      return this.#skills.forRun(extractInvokedSkillSlugs(prompt), this.#home.list());
    } catch (error) {
      this.#log("Could not read the skills for a run; it starts without them.", error);
      return [];
    }
  }
}
