/*
 * Keeps the state of a project's topic list and opens new topics in that project. A change of the
 * project or of the settled search starts a load, and only the answer to the newest request
 * reaches the topics, from which the filters, their counts and the shown topics are derived.
 * Creation shares the project with the list through the same ref, but holds on to its value while
 * it waits for the service.
 */
import { refDebounced } from "@vueuse/core";
import { computed, type Ref, readonly, ref, shallowRef, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { cutText } from "#shared/cut-text.ts";
import type { ForumTopicType } from "#shared/forum/vocab.ts";
import type { ForumWorkStatus } from "#shared/forum/work-status.ts";
import { joinRefreshes } from "../../shell/base/joined-refresh.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ForumProject, ForumService, ForumTopicSummary } from "../../shell/services/forum/forum-service.ts";
import { unsentWords } from "../../shell/services/unsent-words/unsent-words.ts";
import { splitForumBody } from "../media/forum-body.ts";
import { workStatuses, workStatusOf } from "../topic-texts.ts";

export type TopicListService = Pick<ForumService, "draftKey" | "list" | "createTopic" | "openTopic">;
export type StatusFilter = "all" | ForumWorkStatus;

/**
 * Counts and filters work on the loaded topics, so they speak of no more than were asked for here.
 */
const MOST_TOPICS = 200;
const SEARCH_PAUSE_MS = 250;
const QUICK_TITLE_MAX = 160;

/** What can be told of a topic without anybody who keeps track of its work. */
const PLAIN_STATUSES: readonly ForumWorkStatus[] = ["backlog", "closed"];

type TopicListOptions = {
  service: TopicListService;
  projectId: Ref<string | null>;
  /**
   * Getters, so that the watcher and the computed values below follow changes of the projects.
   */
  projects: () => readonly ForumProject[];
  projectsPending: () => boolean;
};

/** The topics of the chosen project. */
export function useTopicList({ service, projectId, projects, projectsPending }: TopicListOptions) {
  const search = ref("");
  const settledSearch = refDebounced(search, SEARCH_PAUSE_MS);
  // Compared after trimming: going from "tea" to "tea " is no change and starts no load.
  const searched = computed(() => settledSearch.value.trim());
  // Shallow, so the array has to be replaced as a whole; a change inside it would not be noticed.
  const topics = shallowRef<readonly ForumTopicSummary[]>([]);
  const hasWork = ref(false);
  const status = ref<StatusFilter>("all");
  // True while a load runs that somebody waits for; a quiet one does not set it.
  const isRequested = ref(false);
  // Whether a load was ever begun. It never goes back to false.
  const isAsked = ref(false);
  const failure = shallowRef<unknown>(null);
  // The number of the newest request, by which late answers are recognised.
  let latest = 0;

  // Has to stand before the watcher that loads. Being immediate and sync, it has chosen the
  // project by the time that one first runs, so the first request already goes to the default
  // project.
  watch(
    [projects, projectId],
    ([all, chosen]) => {
      // Without a default the first project is taken. An existing choice is left as it is.
      if (chosen === null && all.length > 0) projectId.value = (all.find(({ isDefault }) => isDefault) ?? all[0]!).id;
    },
    { immediate: true, flush: "sync" },
  );

  async function load({ quietly = false } = {}): Promise<void> {
    const project = projectId.value;
    if (project === null) return;
    const request = ++latest;
    isAsked.value = true;
    // A quiet load leaves a flag that is already set: it overtakes the load somebody waits for,
    // and must then end the waiting itself.
    isRequested.value ||= !quietly;
    try {
      const list = await service.list({
        projectId: project,
        limit: MOST_TOPICS,
        ...(searched.value && { search: searched.value }),
      });
      // A newer request has begun meanwhile, perhaps for another project. `finally` still runs,
      // but its own check leaves the waiting to the newer one.
      if (request !== latest) return;
      topics.value = list.topics;
      hasWork.value = list.hasWork;
      failure.value = null;
    } catch (error) {
      // Nobody who reads the list loses it to a look that they did not ask for.
      if (request === latest && !(quietly && topics.value.length > 0)) failure.value = error;
    } finally {
      if (request === latest) isRequested.value = false;
    }
  }
  watch(
    [projectId, searched],
    ([project], [before]) => {
      // Another project's topics must not stand there while loading, but during a new search the
      // old ones stay until the answer comes.
      if (project !== before) topics.value = [];
      void load();
    },
    { immediate: true },
  );

  // Before the first request it counts as loading if a project exists or may still come, so that
  // the list does not pass for empty. With no projects and none pending there is nothing to wait
  // for.
  const isLoading = computed(
    () => isRequested.value || (!isAsked.value && (projectsPending() || projects().length > 0)),
  );
  const filters = computed(() => {
    const kinds = hasWork.value ? (Object.keys(workStatuses) as ForumWorkStatus[]) : PLAIN_STATUSES;
    // A dash instead of 0 as long as no answer has told how many there are. During a reload with
    // topics present, their numbers stay.
    const isUnknown = isLoading.value && topics.value.length === 0;
    const counted = (of: StatusFilter, label: string) => {
      // Counts over all loaded topics, not the shown ones, so choosing a filter does not change
      // the numbers.
      const count = topics.value.filter((topic) => of === "all" || workStatusOf(topic) === of).length;
      return { value: of, label, count: isUnknown ? "–" : String(count) };
    };
    return [counted("all", "All topics"), ...kinds.map((kind) => counted(kind, workStatuses[kind].filter))];
  });
  // When an answer comes without work, a filter such as "needs_you" is no longer offered, and the
  // choice falls back to "all". While loading the choice is kept, since the filters may yet
  // change.
  watch(filters, (offered) => {
    if (!isLoading.value && !offered.some(({ value }) => value === status.value)) status.value = "all";
  });

  return {
    search,
    searched,
    status,
    filters,
    failure: readonly(failure),
    isLoading,
    /** Those that stand as the person wants to see them. */
    shown: computed(() =>
      topics.value.filter((topic) => status.value === "all" || workStatusOf(topic) === status.value),
    ),
    // Passes nothing on, so that an argument from the caller, such as a click's event, is not
    // taken for options.
    refresh: () => load(),
    /** Call it when there may be something new. */
    follow: joinRefreshes(() => load({ quietly: true })),
  };
}

export type NewTopic = { title: string; topicType: ForumTopicType; body: string };

type TopicCreationOptions = {
  service: TopicListService;
  projectId: Ref<string | null>;
  /** The text below the list, of which a topic can be made at once. */
  draft: Ref<string>;
  isUploading: () => boolean;
};

/** Opens new topics. */
export function useTopicCreation({ service, projectId, draft, isUploading }: TopicCreationOptions) {
  const isCreating = ref(false);

  // `done` runs once the topic exists and before it is opened, so a failed creation leaves the
  // caller's text untouched.
  async function create({ title, topicType, body }: NewTopic, done: () => void): Promise<void> {
    // Read once before waiting, so the topic is opened in the project it was made in, even if
    // another is chosen meanwhile.
    const project = projectId.value;
    if (project === null || isCreating.value || isUploading()) return;
    // Set before the first `await`, so a second call right after the first one ends at the check
    // above.
    isCreating.value = true;
    try {
      const topic = { projectId: project, title: title.trim(), topicType, body: body.trim() };
      const { topicId } = await service.createTopic(topic);
      done();
      await service.openTopic(topicId, project);
    } catch (error) {
      toast.error(failureMessage(error, "Could not create the topic."));
    } finally {
      isCreating.value = false;
    }
  }

  return {
    isCreating: readonly(isCreating),
    create,
    /** Makes a topic of the draft. Its first line is the title. */
    async createFromDraft(): Promise<void> {
      // Text and project are remembered from the start, to be compared when the topic has been
      // made.
      const text = draft.value;
      const project = projectId.value;
      if (text.trim() === "") return;
      const title = quickTitle(text);
      await create({ title, topicType: "request", body: text }, () => {
        unsentWords.arrive(service.draftKey(`new:${project}`), text);
        // Clears the draft only if it is still the one that was sent. Words typed meanwhile, or
        // the draft of another project, stay.
        if (projectId.value === project && draft.value === text) draft.value = "";
      });
    },
  };
}

/** The first words of a text, or the name of what it shows when it has none. */
function quickTitle(text: string): string {
  const segments = splitForumBody(text).filter(({ content }) => content.trim() !== "");
  // The first markdown part with words wins, even when an embed stands before it.
  const words = segments.find(({ kind }) => kind === "markdown")?.content.trim() ?? "";
  // "## Plan\nMore" gives "Plan": trimming came first, so the heading mark is at the very start,
  // where the pattern looks for it.
  const [line = ""] = words.replace(/^#{1,6} +/, "").split("\n", 1);
  const [first] = segments;
  // A body without words takes the title of its first embed, and otherwise its own trimmed text.
  return cutText(line || (first?.kind === "embed" ? first.embed.title : text.trim()), QUICK_TITLE_MAX);
}
