import { inject, ref, shallowRef } from "vue";
import type { LocalSkill, LocalSkillImport } from "#ipc/skills.ts";
import { callOperation } from "../shell/base/call-operation.ts";
import { controllerConnectionKey } from "../shell/base/connection/controller-connection.ts";
import { joinRefreshes } from "../shell/base/joined-refresh.ts";

/** The person's skills, as the page shows and changes them. */
export function useSkillsLibrary() {
  const { bridge } = inject(controllerConnectionKey)!;
  /** Null until they are known. */
  const skills = shallowRef<readonly LocalSkill[] | null>(null);
  const failure = shallowRef<unknown>(null);
  const loading = ref(false);

  const refresh = joinRefreshes(async () => {
    loading.value = true;
    try {
      skills.value = await callOperation(bridge, "skills.list");
      failure.value = null;
    } catch (error) {
      failure.value = error; // a list that is shown stays
    } finally {
      loading.value = false;
    }
  });
  void refresh();

  return {
    skills,
    failure,
    loading,
    refresh,
    async setEnabled({ ref }: LocalSkill, enabled: boolean) {
      const changed = await callOperation(bridge, "skills.setEnabled", { ref, enabled });
      skills.value = skills.value?.map((skill) => (skill.ref === ref ? changed : skill)) ?? null;
    },
    async remove({ ref }: LocalSkill) {
      await callOperation(bridge, "skills.remove", { ref });
      skills.value = skills.value?.filter((skill) => skill.ref !== ref) ?? null;
    },
    /** The text of its instructions. */
    read: async ({ ref }: LocalSkill) => (await callOperation(bridge, "skills.read", { ref })).content,
    /** Null when the person chose none. */
    importFolder: (): Promise<LocalSkillImport | null> => callOperation(bridge, "skills.import"),
  };
}
