/*
 * Pairs the skill operations with the schemas that their input must meet and with the calls on the
 * controller's skill store that answer them. Acting on one skill goes by its `ref`, under the
 * window's own request schemas; an import takes a path instead, whose length is checked here.
 */
import { z } from "zod";
import { skills } from "#ipc/skills.ts";
import type { OperationEntries } from "./entry.ts";
import { noInput, storeEntry } from "./entry.ts";

/** The folder or archive that the person chose in main's dialog. */
const chosen = z.strictObject({ path: z.string().min(1).max(4_096) });

export const skillOperations = {
  listSkills: storeEntry(noInput, (controller) => controller.skills.list()),
  importSkill: storeEntry(chosen, (controller, { path }) => controller.skills.importFolder(path)),
  setSkillEnabled: storeEntry(skills["skills.setEnabled"].request, (controller, { ref, enabled }) =>
    controller.skills.setEnabled(ref, enabled),
  ),
  removeSkill: storeEntry(skills["skills.remove"].request, (controller, { ref }) => ({
    removed: controller.skills.remove(ref),
  })),
  readSkill: storeEntry(skills["skills.read"].request, (controller, { ref }) => controller.skills.read(ref)),
} satisfies OperationEntries;
