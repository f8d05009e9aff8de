import { computed, ref, shallowRef } from "vue";
import type { ProjectAppsYaml, ProjectDetails } from "#ipc/projects.ts";
import { toast } from "#kit/toast.ts";
import type { FolderService } from "../../projects/folder-service.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ProjectDetailsService } from "../../shell/services/projects/project-details.ts";

type Options = {
  folders: Pick<FolderService, "confirmRestored">;
  service: ProjectDetailsService;
  /** Whoever lists projects should look again. */
  projectsChanged: () => unknown;
};

/** The opened projects and what can be done to each. A step that fails says so and leaves the list as it is. */
export function createProjectsSettings({ folders, service, projectsChanged }: Options) {
  /** Null until they were read once. */
  const projects = shallowRef<ProjectDetails[] | null>(null);
  const error = ref<string | null>(null);
  const loading = ref(false);
  /** The project whose choice is being saved. */
  const untrackedPending = ref<string | null>(null);
  const removing = shallowRef<ProjectDetails | null>(null);
  const checking = ref(false);
  const isBlocked = computed(
    () => checking.value || (removing.value !== null && (removing.value.liveRunCount > 0 || mustStay(removing.value))),
  );
  let attempt = 0;

  /** Whether another project has to become the default before this one can go. */
  function mustStay({ isDefault }: ProjectDetails): boolean {
    return isDefault && (projects.value?.length ?? 0) > 1;
  }

  async function reload(): Promise<void> {
    loading.value = true;
    try {
      projects.value = await service.details();
      error.value = null;
    } catch (failure) {
      error.value = failureMessage(failure, "Could not load your projects.");
    }
    loading.value = false;
  }

  async function changed(): Promise<void> {
    await reload();
    projectsChanged();
  }

  async function attempted(step: () => Promise<unknown>, failed: string): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (failure) {
      toast.error(failureMessage(failure, failed));
      return false;
    }
  }

  return {
    projects,
    error,
    loading,
    untrackedPending,
    removing,
    checking,
    isBlocked,
    reload,
    changed,
    rename: async ({ id }: ProjectDetails, name: string) => {
      await service.rename(id, name);
      await changed();
    },
    async makeDefault({ id }: ProjectDetails): Promise<void> {
      if (await attempted(() => service.setDefault(id), "Could not change the default project")) await changed();
    },
    async setIncludeUntracked({ id }: ProjectDetails, wanted: boolean): Promise<void> {
      untrackedPending.value = id;
      await attempted(async () => {
        const includeUntracked = await service.setIncludeUntracked(id, wanted);
        projects.value =
          projects.value?.map((project) => (project.id === id ? { ...project, includeUntracked } : project)) ?? null;
        toast.success(
          includeUntracked ? "New threads include untracked files" : "New threads leave out untracked files",
        );
      }, "Could not change the untracked files choice");
      untrackedPending.value = null;
    },
    /** Has new threads go by the file in the folder. Gives what they get then, or null when it failed. */
    async useAppsYaml({ id }: ProjectDetails): Promise<ProjectAppsYaml | null> {
      let apps: ProjectAppsYaml | null = null;
      await attempted(async () => (apps = await service.useAppsYaml(id)), "Could not go back to the file");
      return apps;
    },
    mustStay,
    /** Takes the folder at the place of a restored project's for its own. */
    async confirmRestored({ id }: ProjectDetails): Promise<void> {
      if (await attempted(() => folders.confirmRestored(id), "Could not use this folder")) await changed();
    },
    reveal: ({ id }: ProjectDetails) => attempted(() => service.reveal(id), "Could not show the folder in Finder"),

    /** Asks whether to remove the project, and looks meanwhile whether anything runs there. */
    async askToRemove(project: ProjectDetails): Promise<void> {
      const mine = ++attempt;
      removing.value = project;
      checking.value = true;
      const latest = await service.details().catch(() => null);
      if (mine !== attempt) return;
      checking.value = false;
      if (!latest) return;
      projects.value = latest;
      removing.value = latest.find(({ id }) => id === project.id) ?? null;
    },
    keep(): void {
      attempt++;
      checking.value = false;
      removing.value = null;
    },
    async remove(): Promise<void> {
      const project = removing.value;
      if (!project || isBlocked.value) return;
      attempt++;
      const isRemoved = await attempted(async () => {
        const { threadCount } = await service.remove(project.id);
        const kept = threadCount > 0 && { description: `${counted(threadCount, "thread")} kept with their history.` };
        toast.success(`Removed “${project.name}” from Tarnwick`, kept || {});
      }, "Remove failed");
      removing.value = null;
      await (isRemoved ? changed() : reload());
    },
  };
}
