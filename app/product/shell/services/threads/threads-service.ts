import { readonly, ref } from "vue";
import type { ActivityTick } from "#ipc/streams.ts";
import { cutText } from "#shared/cut-text.ts";
import { callOperation } from "../../base/call-operation.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { DirectoryChanges } from "./directory-changes.ts";
import { listThreads, type ThreadListQuery } from "./list-threads.ts";
import { createProjectOptions } from "./project-options.ts";
import { type FoundPassages, type PassageQuery, passagesOfThreads } from "./thread-passages.ts";
import { createThreadStarts, type ThreadStartOptions } from "./thread-starts.ts";
import { toThreadSummary } from "./to-thread-summary.ts";

type CallOptions = { signal?: AbortSignal | undefined };
export type ThreadScope = { value: string; label: string; isDefault?: boolean };

export type ThreadsService = ReturnType<typeof createThreadsService>;

/** The window's one view of the device's threads. */
export function createThreadsService(options: ThreadStartOptions) {
  const { bridge } = options;
  const directory = new DirectoryChanges(bridge);

  return {
    /** Whose threads can be listed; on this device they are all the person's own. */
    scopes: readonly(ref<ThreadScope[]>([])),
    projects: createProjectOptions(async (signal) => {
      const projects = await callOperation(bridge, "projects.list", {}, { signal });
      return projects.map(({ id, name, path, isDefault }) => ({ id, label: name, detail: path, isDefault }));
    }),

    async list<Query extends ThreadListQuery>(query: Query, callOptions?: CallOptions) {
      return listThreads(await callOperation(bridge, "threads.list", {}, callOptions), query);
    },
    /** Where in the threads that a query asks for its words were said, the latest first. */
    async findPassages(query: PassageQuery, callOptions?: CallOptions): Promise<FoundPassages> {
      const { search, showArchived, hostFilters } = query;
      const projectId = hostFilters?.projectId;
      const [passages, records] = await Promise.all([
        callOperation(
          bridge,
          "threads.findPassages",
          { search: cutText(search, 500), showArchived, ...(projectId && { projectId }) },
          callOptions,
        ),
        callOperation(bridge, "threads.list", {}, callOptions),
      ]);
      return passagesOfThreads(passages, records, query);
    },
    /** Null when there is no such thread. */
    async get(threadId: string, callOptions?: CallOptions): Promise<ThreadSummary | null> {
      const thread = await callOperation(bridge, "threads.get", { threadId }, callOptions);
      return thread && toThreadSummary(thread);
    },
    /** Calls the listener with every change on the device, until the returned function is called. */
    changes: (listener: (tick: ActivityTick) => void) => directory.subscribe(listener),

    ...createThreadStarts(options),
  };
}
