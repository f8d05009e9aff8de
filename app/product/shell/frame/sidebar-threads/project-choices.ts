/*
 * Offers the projects for the list's filter, ordered by where the newest threads are. The order is
 * remembered in storage from the last unfiltered list, and a chosen project that no longer exists
 * is dropped.
 */
import { tryOnMounted, useStorage } from "@vueuse/core";
import { computed, type Ref, watch } from "vue";
import { z } from "zod";
import type { ThreadsService } from "../../services/threads/threads-service.ts";
import type { SidebarThreadList } from "./thread-list.ts";

const storedIds = z.array(z.string()).catch([]);

/** The projects that the list can be narrowed to, those with the newest threads first. */
export function useProjectChoices(
  { options, refresh }: ThreadsService["projects"],
  chosen: Ref<string>,
  storage: Storage,
) {
  const recent = useStorage<string[]>("tarn:sidebar-recent-projects", [], storage, {
    initOnMounted: true,
    writeDefaults: false,
    serializer: { read: (text) => storedIds.parse(JSON.parse(text)), write: JSON.stringify },
  });

  tryOnMounted(() => {
    if (options.value.length === 0) void refresh();
  });
  // An empty list may just not be loaded yet, so the choice survives until there are projects to
  // compare with.
  watch([options, chosen], () => {
    const isKnown = options.value.some(({ id }) => id === chosen.value);
    if (chosen.value && options.value.length > 0 && !isKnown) chosen.value = "";
  });

  return {
    projectChoices: computed(() => {
      const place = ({ id }: { id: string }) => (recent.value.includes(id) ? recent.value.indexOf(id) : Infinity);
      return options.value.toSorted((one, other) => {
        // Projects without recent threads share the place Infinity and go by label. The test for
        // equality comes first because Infinity - Infinity is NaN.
        const [first, second] = [place(one), place(other)];
        return first === second ? one.label.localeCompare(other.label) : first - second;
      });
    }),
    /** A list of some threads only tells nothing of where the person works. */
    remember({ threads, appliedQuery, appliedProjectId }: SidebarThreadList): void {
      if (appliedQuery || appliedProjectId) return;
      // A set keeps first appearances: threads of p2, p1, p2 give p2, p1.
      const ids = [...new Set(threads.map(({ projectId }) => projectId))];
      if (String(ids) !== String(recent.value)) recent.value = ids;
    },
  };
}
