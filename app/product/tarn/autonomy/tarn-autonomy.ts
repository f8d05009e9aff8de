/*
 * Lays the person's unsaved edits over the stored settings and sends either those edits or a
 * command to the service. The draft holds only the fields that differ, as JSON, and the form is
 * computed from it and the view. Answers go out through `changed`, whose owner is expected to
 * update `view`. Saving and commands each have their own busy flag and error, so one does not
 * block the other.
 */
import { computed, type Ref, readonly, ref } from "vue";
import type { TarnAutonomyCommand, TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import { toast } from "#kit/toast.ts";
import { useKeptDraft } from "../../forum/write/kept-draft.ts";
import { changedFields } from "../../shell/base/changed-fields.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ForumService } from "../../shell/services/forum/forum-service.ts";
import type { TarnService } from "../../shell/services/tarn/tarn-service.ts";
import { idempotentCommandId } from "../idempotent-command-id.ts";
import { scopeName, scopeOf } from "../scope.ts";
import { type AutonomyFields, autonomyFieldsSchema, fieldsOf, settingsOf } from "./autonomy-fields.ts";

type Action = TarnAutonomyCommand["action"];

/**
 * `run_now` is left out because its notice depends on how the review went; any other new action
 * fails to compile until it has a text here.
 */
const NOTICES: Record<Exclude<Action, "run_now">, string> = {
  resume: "Tarn enabled.",
  pause: "Tarn paused.",
  disable: "Tarn disabled.",
};

/** Each note takes the place of the one before. */
const NOTE = "tarn";

type TarnAutonomyOptions = {
  service: Pick<TarnService, "autonomy">;
  draftKey: ForumService["draftKey"];
  projectId: string | null;
  view: Readonly<Ref<TarnAutonomyView | null>>;
  /** Shows the answer to a change. */
  changed(answer: TarnAutonomyView): void;
};

/** How much Tarn may do in a scope: the settings as the person edits them, and the commands that take effect at once. */
export function useTarnAutonomy({ service, draftKey, projectId, view, changed }: TarnAutonomyOptions) {
  const scope = scopeOf(projectId);
  /** What the person has changed and not saved, kept like any other text that they write. */
  const draft = useKeptDraft(() => draftKey(`tarn-autonomy:${scopeName(projectId)}`));
  const stored = computed(() => view.value && fieldsOf(view.value.settings));
  const edited = computed(() => (draft.value ? readFields(draft.value) : null));
  // Edits win over stored values, and a field that nobody touched follows the view when it
  // changes. Null until the view is there.
  const fields = computed((): AutonomyFields | null => stored.value && { ...stored.value, ...edited.value });
  const isSaving = ref(false);
  const formError = ref<string | null>(null);

  function stopEditing(): void {
    draft.value = "";
    formError.value = null;
  }

  function edit(change: Partial<AutonomyFields>): void {
    if (!stored.value) return;
    // Compared with the stored values, not the previous edit: changing "5" to "10" and back to "5"
    // leaves no change.
    const changes = changedFields({ ...stored.value, ...edited.value, ...change }, stored.value);
    formError.value = null;
    // An empty object must become an empty text, since "{}" would still count as editing.
    draft.value = Object.keys(changes).length > 0 ? JSON.stringify(changes) : "";
  }

  async function save(): Promise<void> {
    if (isSaving.value || !fields.value) return;
    // Remembered together with the edits, to tell after the calls whether the person typed on.
    const sent = draft.value;
    const changes = edited.value;
    isSaving.value = true;
    formError.value = null;
    try {
      // The settings are fetched anew and only the edited fields laid over them, so that a change
      // made elsewhere since the view was loaded is not written back to its old value.
      const { settings } = await service.autonomy.get(scope);
      const read = settingsOf({ ...fieldsOf(settings), ...changes }, settings);
      if ("fault" in read) {
        formError.value = read.fault;
        return;
      }
      const answer = await service.autonomy.set({ ...scope, settings: read.settings });
      // If the draft did change, it stays and lies over the answer just shown, ready for another
      // save.
      changed(answer);
      // What was typed meanwhile is not saved yet.
      if (draft.value === sent) stopEditing();
      toast.success("Review settings saved.", { id: NOTE });
    } catch (error) {
      formError.value = failureMessage(error, "Could not save review settings. Your changes are still here.");
    } finally {
      isSaving.value = false;
    }
  }

  const running = ref<Action | null>(null);
  const commandError = ref<string | null>(null);

  async function command(action: Action, { force = false } = {}): Promise<void> {
    // One command at a time: a second one is dropped, not queued.
    if (running.value) return;
    running.value = action;
    commandError.value = null;
    try {
      const request = { ...scope, action, ...(force && { force }) };
      const attempt = await idempotentCommandId(draftKey(`tarn-autonomy-command:${scopeName(projectId)}`), request);
      const answer = await service.autonomy.command({ ...request, requestId: attempt.id });
      // Reached only when the command succeeded. After a failure the attempt is kept, so that a
      // repeat of the same request can go out under the same id.
      attempt.clear();
      changed(answer);
      // Disabling also discards unsaved edits; pausing and resuming leave them.
      if (action === "disable") stopEditing();
      if (action === "run_now") tellReview(answer.status);
      else toast.success(NOTICES[action], { id: NOTE });
    } catch (error) {
      commandError.value = failureMessage(error, "Could not update reviews. Try again.");
    } finally {
      running.value = null;
    }
  }

  function tellReview({ lastRunOutcome, lastRunReason }: TarnAutonomyView["status"]): void {
    const text = lastRunReason ?? "Review requested.";
    // A skipped review is not a failure. The note gives the reason and offers to ask again with
    // `force`, which goes through `command` like any other and so gets its own request id.
    if (lastRunOutcome !== "skipped") return void toast.success(text, { id: NOTE });
    toast.info(text, {
      id: NOTE,
      action: { label: "Review anyway", onClick: () => void command("run_now", { force: true }) },
    });
  }

  return {
    fields,
    isEditing: computed(() => edited.value !== null),
    edit,
    stopEditing,
    save,
    isSaving: readonly(isSaving),
    formError: readonly(formError),
    command,
    running: readonly(running),
    commandError: readonly(commandError),
  };
}

/**
 * Gives null for broken JSON and also for an unknown field, since the schema is strict. The draft
 * is then ignored as a whole, and the form shows the stored settings.
 */
function readFields(text: string): Partial<AutonomyFields> | null {
  try {
    return autonomyFieldsSchema.partial().parse(JSON.parse(text)) as Partial<AutonomyFields>;
  } catch {
    return null; // Of another version, whose fields nobody can fill any more.
  }
}
