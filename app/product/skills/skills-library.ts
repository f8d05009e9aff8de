/*
 * Loads the person's skills over the controller's bridge and carries out changes to them there.
 * Switching and removing wait for the bridge before they touch the loaded list, so a failed call
 * rejects to the caller and leaves the list as it was.
 */
import { inject } from "vue";
import type { LocalSkill, LocalSkillImport } from "#ipc/skills.ts";
import { callOperation } from "../shell/base/call-operation.ts";
import { controllerConnectionKey } from "../shell/base/connection/controller-connection.ts";
import { useLoadedList } from "../shell/base/loaded-list.ts";

/** The person's skills, as the page shows and changes them. */
export function useSkillsLibrary() {
  // Has to run during the setup of a component below the one that provides the connection; the `!`
  // checks nothing at run time.
  const { bridge } = inject(controllerConnectionKey)!;
  const skills = useLoadedList(() => callOperation(bridge, "skills.list"));
  const { items } = skills;

  return {
    skills,
    async setEnabled({ ref }: LocalSkill, enabled: boolean) {
      const changed = await callOperation(bridge, "skills.setEnabled", { ref, enabled });
      // The answer takes the old skill's place, so the order stays; a list that is null remains
      // null.
      items.value = items.value?.map((skill) => (skill.ref === ref ? changed : skill)) ?? null;
    },
    async remove({ ref }: LocalSkill) {
      await callOperation(bridge, "skills.remove", { ref });
      items.value = items.value?.filter((skill) => skill.ref !== ref) ?? null;
    },
    /** The text of its instructions. */
    read: async ({ ref }: LocalSkill) => (await callOperation(bridge, "skills.read", { ref })).content,
    /** Null when the person chose none. */
    importFolder: (): Promise<LocalSkillImport | null> => callOperation(bridge, "skills.import"),
  };
}
