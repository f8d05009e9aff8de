/*
 * These tests check that a prompt is kept and sent once when saving, starting or showing its
 * thread is interrupted. They run the real starter and the real quick submit over an in-memory
 * database, with mocks for the start and the navigation. The quick setup builds on the plain one
 * and shares its mocks, so a test can script one failure with a once-only answer and then count
 * the calls. The thread ids in those calls tell a repeated start of one thread from the start of a
 * second. The last test leaves the starter aside and puts a handed-over prompt into a real
 * composer context.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import { toast } from "#kit/toast.ts";
import type { AttachmentContent } from "#shared/product/prompt-attachments.ts";
import { createPromptInputContext } from "../../conversation/composer/input/prompt-input-context.ts";
import { createPromptRecords } from "../../shell/services/prompt-storage/prompt-storage.ts";
import type { StartResult } from "../../shell/services/threads/thread-starts.ts";
import { createNewThreadStarter, type NewThread } from "./new-thread-starter.ts";
import { type PreparedPrompt, PromptHandOver, usePreparedPromptReuse } from "./prepared-prompt.ts";
import { useQuickThreadSubmit } from "./quick-thread-submit.ts";

const project = { id: "3f2504e0-4f89-41d3-9a0c-0305e82c3303", label: "Shop", detail: "/code/shop", isDefault: true };
const choices = { modelSelection: { kind: "auto" }, modeSetting: "auto" } as const;
const thread: NewThread = { projectId: null, prompt: { text: "Go", attachments: [] }, runSettings: null, ...choices };
/**
 * The kind matters: only a network error makes a background start remember its thread id for the
 * next try.
 */
const lost: StartResult = { ok: false, error: { kind: "network", message: "The controller went away." } };

beforeEach(() => void vi.spyOn(console, "debug").mockImplementation(() => {}));

function open() {
  // A ref, so that a test can change the account in the middle of a save.
  const scope = ref<string | null>("me");
  // Keys join the scope and the thread id with a colon, as in "me:" followed by the id.
  const disk = new Map<string, unknown>();
  const database = {
    read: async (key: string) => disk.get(key),
    write: vi.fn(async (key: string, value: unknown) => void disk.set(key, value)),
    remove: async (key: string) => void disk.delete(key),
  };
  const navigate = vi.fn(async () => true);
  // Answers with the id it was asked for, so a started thread always carries the id that the
  // starter chose.
  const start = vi.fn(
    async ({ threadId }: { threadId: string }): Promise<StartResult> => ({ ok: true, threadId, runId: "r" }),
  );
  // The default project stands second, so merely taking the first option would fail the test. As
  // the list is not empty, the starter has no need to refresh it.
  const projects = { options: ref([{ ...project, id: "other", isDefault: false }, project]), refresh: vi.fn() };
  const starter = createNewThreadStarter({
    scopeKey: () => scope.value,
    projects,
    navigation: { navigate },
    start,
    records: createPromptRecords(),
    database,
  });
  return { starter, scope, disk, database, navigate, start };
}

test("a thread begins in the default project, with its prompt saved before it starts and shown after", async () => {
  const { starter, disk, navigate, start } = open();
  // The check runs inside the start, the one moment that proves the write came first. The lost
  // answer does not keep the thread from being shown, because the save stores the start's promise
  // without awaiting it.
  start.mockImplementationOnce(async ({ threadId }) => {
    expect(disk.has(`me:${threadId}`)).toBe(true);
    return lost;
  });
  const threadId = await starter.start(thread);
  // The starter hands over false for creationAttempted, and the early submit turns it to true
  // before the record is written.
  expect(disk.get(`me:${threadId}`)).toMatchObject({ threadId, projectId: project.id, creationAttempted: true });
  expect(start).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ threadId, projectId: project.id }));
  expect(navigate).toHaveBeenCalledWith({ kind: "thread", threadId });
  // A null project matches any saved one, so the answer is false because nothing is pending: the
  // successful navigation cleared the saved id.
  expect(starter.matchesSavedPrompt({ text: "Go" }, null)).toBe(false);
});

test("a thread that could not be shown is shown by the same prompt, without a second start", async () => {
  const { starter, navigate, start } = open();
  // A refused navigation leaves the thread saved as pending, although its start has already been
  // sent.
  navigate.mockResolvedValueOnce(false);
  await expect(starter.start(thread)).rejects.toThrow("Send the same prompt again to open it.");
  // Each of the first two checks differs in one thing, the project or the text, before the full
  // match.
  expect(starter.matchesSavedPrompt({ text: "Go" }, "other")).toBe(false);
  expect(starter.matchesSavedPrompt({ text: "Go on" }, project.id)).toBe(false);
  expect(starter.matchesSavedPrompt({ text: "Go" }, project.id)).toBe(true);
  await starter.openSaved();
  expect(start).toHaveBeenCalledOnce();
});

test("nothing starts for an account that changed while its prompt was saved", async () => {
  const { starter, scope, database, start } = open();
  // The save reads "me" before this write and "someone" after it. It throws there, before it notes
  // the thread id or calls the start, so there is nothing to open afterwards either.
  database.write.mockImplementationOnce(async () => {
    scope.value = "someone";
  });
  await expect(starter.start(thread)).rejects.toThrow("The account changed while saving the prompt.");
  expect(start).not.toHaveBeenCalled();
  await expect(starter.openSaved()).rejects.toThrow("The account changed before opening the thread.");
});

function openQuick() {
  const parts = open();
  // By default an earlier start is not found, so a retry goes on to start again under the same id.
  const threads = { start: parts.start, findStart: vi.fn(async (): Promise<StartResult> => lost) };
  const blocked = vi.fn((): string | null => null);
  const chosen = ref<typeof project | null>(project);
  const ends = { onStarted: vi.fn(), close: vi.fn() };
  const quick = useQuickThreadSubmit({
    ...parts,
    threads,
    navigation: { navigate: parts.navigate },
    project: () => chosen.value,
    projectNoun: "Folder",
    blocked,
    choices: () => choices,
    lostStart: ref(null),
    ...ends,
  });
  return { ...parts, ...quick, ...ends, threads, blocked, chosen };
}

test("the quick composer says what keeps a thread from starting", async () => {
  const { submit, error, blocked, chosen, start } = openQuick();
  blocked.mockReturnValueOnce("Docker is not running.");
  expect(await submit({ text: "Go" })).toBe(false);
  expect(error.value).toBe("Docker is not running.");
  // With nothing blocking any more, the missing project is the next reason, and the noun "Folder"
  // appears in lower case.
  chosen.value = null;
  expect(await submit({ text: "Go" })).toBe(false);
  expect(error.value).toBe("Choose a folder for this thread.");
  expect(start).not.toHaveBeenCalled();
});

test("the quick composer opens its thread, or starts it behind the page and tells so", async () => {
  const success = vi.spyOn(toast, "success").mockReturnValue("");
  const { submit, navigate, onStarted, close } = openQuick();
  expect(await submit({ text: "Go" })).toBe(true);
  expect(navigate).toHaveBeenCalledOnce();
  // Ninety letters and a second line exercise both cuts of the description: the first line alone,
  // and 80 characters of it.
  expect(await submit({ text: `${"x".repeat(90)}\nMore` }, { background: true })).toBe(true);
  // The background start adds no navigation and is the only one to call onStarted, while both ways
  // close the composer.
  expect([navigate.mock.calls.length, onStarted.mock.calls.length, close.mock.calls.length]).toEqual([1, 1, 2]);
  expect(success).toHaveBeenCalledWith("Thread started in Shop", {
    description: "x".repeat(80),
    action: { label: "Open", onClick: expect.any(Function) },
  });
});

test("a prompt with settings of its own is shown when it is sent again, and not started twice", async () => {
  const { submit, navigate, start } = openQuick();
  // Saved settings have their defaults filled in, so the repeat matches only because its own
  // settings are parsed before the comparison.
  const prompt = { text: "Go", runSettings: { orchestration: { maxParallelImplementers: 2 } } };
  navigate.mockResolvedValueOnce(false);
  expect(await submit(prompt)).toBe(false);
  expect(await submit(prompt)).toBe(true);
  expect([start.mock.calls.length, navigate.mock.calls.length]).toEqual([1, 2]);
});

test("the same prompt after a lost answer starts one thread", async () => {
  const { submit, error, start, threads, navigate } = openQuick();
  start.mockResolvedValueOnce(lost);
  expect(await submit({ text: "Go" }, { background: true })).toBe(false);
  expect(error.value).toBe("The controller went away.");
  const { threadId } = start.mock.calls[0]![0];
  // Now the earlier start is found under the remembered id, so the retry succeeds without a second
  // call of start.
  threads.findStart.mockResolvedValueOnce({ ok: true, threadId, runId: "r", reconciled: true });
  expect(await submit({ text: "Go" }, { background: true })).toBe(true);
  expect(threads.findStart).toHaveBeenCalledWith(threadId);
  expect(start).toHaveBeenCalledOnce();

  start.mockResolvedValueOnce(lost);
  await submit({ text: "Go on" }, { background: true });
  // This one goes in front and takes up the id of the lost background start. Its thread is then
  // shown, which leaves neither a lost nor a saved start, so the third submit gets a fresh id.
  await submit({ text: "Go on" });
  await submit({ text: "Go on" });
  // The skipped first call belongs to the "Go" prompt above.
  const [, behind, inFront, another] = start.mock.calls.map(([request]) => request.threadId);
  expect(inFront).toBe(behind);
  expect(another).not.toBe(behind);
  expect(navigate).toHaveBeenCalledWith({ kind: "thread", threadId: behind });

  start.mockResolvedValueOnce(lost);
  const file = { filename: "a.txt", mediaType: "text/plain", byteSize: 1, url: "data:text/plain;base64,YQ==" };
  await submit({ text: "Review", attachments: [file] }, { background: true });
  // The text is the same but there is one more file, so this counts as another prompt and must not
  // reuse the lost id.
  await submit({ text: "Review", attachments: [file, { ...file, filename: "b.txt" }] }, { background: true });
  const [withOne, withBoth] = start.mock.calls.slice(-2).map(([request]) => request.threadId);
  expect(withBoth).not.toBe(withOne);
});

test("a prompt handed over is written and sent once, unless it was withdrawn", async () => {
  const prompt: PreparedPrompt = {
    runId: "r",
    prompt: "Fix [Text 1: a.txt]",
    attachments: [{ id: "a" }],
    autoSubmit: true,
  };
  const handOver = new PromptHandOver();
  // Withdrawing needs the very object that was begun, since the handle is compared by identity.
  handOver.cancel(handOver.begin(prompt));
  expect(handOver.take()).toBeNull();
  handOver.begin(prompt);

  const content: AttachmentContent = { filename: "a.txt", mediaType: "text/plain", url: "data:text/plain;base64,YQ==" };
  const onSubmit = vi.fn();
  const onError = vi.fn();
  // The scope gives the reuse somewhere to register its disposal. It is never stopped here, so no
  // load is aborted.
  const write = (load: () => Promise<AttachmentContent>) =>
    effectScope().run(() => {
      const composer = createPromptInputContext({ onSubmit });
      return { composer, ...usePreparedPromptReuse(composer, prompt, load, onError) };
    })!;
  expect(handOver.take()).toBe(prompt);
  expect(handOver.take()).toBeNull();
  const written = write(async () => content);
  // Already true before the load settles, because writing begins during the call and is not
  // awaited.
  expect(written.preparing.value).toBe(true);
  await expect.poll(() => onSubmit.mock.calls.length).toBe(1);
  expect(onSubmit.mock.calls[0]![0].text).toMatch(/^Fix \{\{attachment:/);

  // A promise settled by hand keeps the file on its way while the text is edited.
  const loading = Promise.withResolvers<AttachmentContent>();
  const { composer, preparing } = write(() => loading.promise);
  // The edit means the text is no longer as prefilled. The person's words are then kept with the
  // file's marker put in, and the automatic sending is skipped.
  composer.setTextInput(`${composer.textInput.value} and`);
  loading.resolve(content);
  await expect.poll(() => preparing.value).toBe(false);
  expect(composer.textInput.value).toMatch(/^Fix \{\{attachment:\S+\}\} and$/);
  expect(onSubmit).toHaveBeenCalledOnce();

  // The text was left untouched, so a failed load clears it again instead of leaving a prompt
  // without its file.
  const failed = write(() => Promise.reject(new Error("Gone.")));
  await expect.poll(() => onError.mock.calls).toEqual([["Gone."]]);
  expect([failed.preparing.value, failed.composer.textInput.value]).toEqual([false, ""]);
});
