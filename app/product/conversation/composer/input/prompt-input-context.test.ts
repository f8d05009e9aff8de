/*
 * Runs the prompt context outside any component and checks its limits, its submissions and who
 * releases its object URLs. URL creation and release are replaced by counterparts that keep a set
 * of the addresses in use. After each test that set has to be empty, so a test must stop the scope
 * of every composer it makes. Errors are collected through onError, since the context reports
 * problems there and does not throw them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { createPromptInputContext, type PromptInputError, type PromptInputOptions } from "./prompt-input-context.ts";

const file = (name: string, { type = "text/plain", content = "text" } = {}) => new File([content], name, { type });
const picture = () => file("shot.png", { type: "image/png", content: "\x89P" });
const large = (name: string) => file(name, { content: "x".repeat(20) });

/** The object URLs that are held, to find those that are released twice or never. */
const held = new Set<string>();
beforeEach(() => {
  let count = 0;
  vi.spyOn(URL, "createObjectURL").mockImplementation(() => {
    const url = `blob:${++count}`;
    held.add(url);
    return url;
  });
  vi.spyOn(URL, "revokeObjectURL").mockImplementation((url) => {
    if (!held.delete(url)) throw new Error(`${url} was released twice.`);
  });
  // A failed submission is logged as well as reported, which would clutter the output of the tests
  // that provoke one.
  vi.spyOn(console, "error").mockImplementation(() => {});
});
afterEach(() => {
  expect([...held]).toEqual([]);
  vi.restoreAllMocks();
});

/**
 * The context registers its cleanup with onScopeDispose, so it needs a scope; stopping that scope
 * through end() releases the files still attached.
 */
function compose(options: PromptInputOptions = {}) {
  const errors: PromptInputError[] = [];
  const scope = effectScope();
  const prompt = scope.run(() => createPromptInputContext({ onError: (error) => errors.push(error), ...options }))!;
  return { prompt, errors, names: () => prompt.files.value.map(({ filename }) => filename), end: () => scope.stop() };
}

// Each row gives options, offered files, the names that get attached and the error codes. With the
// limit of 10 bytes, the large files have 20 and the ordinary ones 4. When all files fail for the
// same reason the call ends there; otherwise the fitting ones are still attached.
test.each<[string, PromptInputOptions, File[], string[], PromptInputError["code"][]]>([
  ["no files here", { filesDisabled: true }, [file("a")], [], ["unsupported"]],
  ["none of the accepted types", { accept: "image/*,.pdf" }, [file("notes.txt")], [], ["accept"]],
  ["accepted by its ending alone", { accept: "image/*, .pdf" }, [file("Report.PDF", { type: "" })], ["Report.PDF"], []],
  ["nothing that an agent could use", {}, [file("all.zip", { type: "application/zip" })], [], ["accept"]],
  ["accepted by its family", { accept: "image/*" }, [file("notes.txt"), picture()], ["shot.png"], ["accept"]],
  ["only large ones", { maxFileSize: 10 }, [large("a"), large("b")], [], ["max_file_size"]],
  ["a large one among others", { maxFileSize: 10 }, [large("a"), file("b")], ["b"], ["max_file_size"]],
  [
    "more than there is room for",
    { maxFiles: 2 },
    ["a", "b", "c"].map((name) => file(name)),
    ["a", "b"],
    ["max_files"],
  ],
])("files are attached within the limits: %s", (_, options, offered, attached, codes) => {
  const { prompt, errors, names, end } = compose(options);
  const added = prompt.addFiles(offered);
  expect(names()).toEqual(attached);
  expect(added).toEqual(prompt.files.value);
  expect(errors.map(({ code }) => code)).toEqual(codes);
  end();
});

// Three limits are hit at once, yet onError is called once: with the code of the first problem and
// all messages joined. Two files fit the type and size, but there is room for one, so b is
// dropped.
test("files that are left out are named, whatever else there is to say", () => {
  const { prompt, errors, names, end } = compose({ maxFiles: 1, maxFileSize: 10 });
  prompt.addFiles([file("all.zip", { type: "application/zip" }), large("log.txt"), file("a"), file("b")]);
  expect(names()).toEqual(["a"]);
  const message =
    "Not added because of their type: all.zip. Not added because of their size: log.txt. Too many files. Some were not added.";
  expect(errors).toEqual([{ code: "accept", message }]);
  end();
});

// The table of known extensions overrules the browser, the browser's own type comes next, and the
// name decides last. The File is made anew when its type changes, so its content is checked too.
test.each([
  ["main.ts", "video/mp2t", "text/plain"],
  ["Makefile", "", "application/octet-stream"],
  ["page.html", "text/html", "text/html"],
])("%s, which a browser takes for %s, goes along as %s", async (name, type, mediaType) => {
  const { prompt, end } = compose();
  const [added] = prompt.addFiles([file(name, { type })]);
  expect([added!.mediaType, added!.file!.type, await added!.file!.text()]).toEqual([mediaType, mediaType, "text"]);
  end();
});

test("a file that is put back or replaced has an address of its own", () => {
  const { prompt, errors, names, end } = compose({ maxFiles: 2, maxFileSize: 10 });
  const [first] = prompt.addFiles([file("a"), file("b")]);
  prompt.removeFile(first!.id);
  expect(prompt.restoreFile(first!, 0)).toBe(true);
  expect(names()).toEqual(["a", "b"]);
  // Removal released the first address, so restoring has to create another from the file that the
  // record still holds.
  expect(held.has(prompt.files.value[0]!.url)).toBe(true);
  // The id is new here, so it is the limit of two files that refuses it.
  expect(prompt.restoreFile({ ...first!, id: "other" })).toBe(false);

  // The first replacement is too large and leaves the attachment untouched; the second takes over
  // its id and place.
  prompt.replaceFile(first!.id, large("c"));
  prompt.replaceFile(first!.id, file("d"));
  expect(names()).toEqual(["d", "b"]);
  expect(errors).toEqual([{ code: "max_file_size", message: "File exceeds the maximum size." }]);
  end();
});

test("a submission carries its files' contents, and takes only what was sent out of the box", async () => {
  const onSubmit = vi.fn(async () => {
    // A failed expectation in here is caught by submitForm like any other error, and shows only in
    // the checks that follow: the sent text and picture would still be in the box.
    expect(prompt.inFlightSubmitText.value).toBe("Look");
    // One submission at a time.
    await prompt.submitForm();
    prompt.setTextInput("Next");
    prompt.addFiles([file("next")]);
  });
  const { prompt, names, end } = compose({ initialInput: "Look", onSubmit });
  prompt.addFiles([picture()]);
  await prompt.submitForm();
  // The picture's content is given as a string, which File stores as UTF-8: \x89 becomes the two
  // bytes \xc2\x89.
  expect(onSubmit).toHaveBeenCalledExactlyOnceWith({
    text: "Look",
    files: [expect.objectContaining({ filename: "shot.png", url: `data:image/png;base64,${btoa("\xc2\x89P")}` })],
  });
  // "Next" does not begin with the sent "Look", so it is kept whole, and only the submitted
  // picture is removed.
  expect([prompt.textInput.value, names(), prompt.isLoading.value]).toEqual(["Next", ["next"], false]);

  prompt.setTextInput("Done");
  // "DoneAnd" begins with the sent "Done", so those four characters are cut and "And" remains. The
  // attached file went along with this submission.
  onSubmit.mockImplementation(async () => prompt.setTextInput("DoneAnd"));
  await prompt.submitForm();
  expect([prompt.textInput.value, names()]).toEqual(["And", []]);
  onSubmit.mockImplementation(async () => {});
  await prompt.submitForm();
  expect(prompt.textInput.value).toBe("");
  end();
});

// Only an empty box gets the sent text back, so "Other" survives. The files stay in both cases,
// because they are removed only after success. Declining is no error, and a rejection without a
// reason gets the general message.
test.each([
  ["is declined", () => false, []],
  ["fails", () => Promise.reject(new Error("No.")), [{ code: "submit_error", message: "No." }]],
  [
    "fails without a word",
    () => Promise.reject(),
    [expect.objectContaining({ message: expect.stringMatching(/^An/) })],
  ],
])("a submission that %s stays in the box, unless something else is there by now", async (_, answer, errors) => {
  for (const [typed, left] of [
    ["", "Look"],
    ["Other", "Other"],
  ] as const) {
    const composer = compose({
      initialInput: "Look",
      onSubmit() {
        composer.prompt.setTextInput(typed);
        return answer();
      },
    });
    composer.prompt.addFiles([picture()]);
    await composer.prompt.submitForm();
    expect([composer.prompt.textInput.value, composer.names()]).toEqual([left, ["shot.png"]]);
    expect(composer.errors).toEqual(errors);
    composer.end();
  }
});

test("a file that is gone from the disk keeps the submission from leaving", async () => {
  const onSubmit = vi.fn();
  const { prompt, errors, end } = compose({ onSubmit });
  // The name and type already agree, so the context keeps this very File and the spy on it takes
  // effect.
  const gone = file("gone.txt");
  vi.spyOn(gone, "arrayBuffer").mockRejectedValue(new DOMException("Gone", "NotReadableError"));
  prompt.addFiles([gone]);
  await prompt.submitForm();
  expect(errors).toEqual([{ code: "submit_error", message: "Could not read attachment: gone.txt" }]);
  expect(onSubmit).not.toHaveBeenCalled();
  end();
});

// Stopping the scope in the middle of the submission clears the files. The removal after the
// answer then finds none of the submitted ids and releases nothing a second time.
test("a composer that closes while it sends releases its files once", async () => {
  const { prompt, end } = compose({ onSubmit: async () => end() });
  prompt.addFiles([picture()]);
  await prompt.submitForm();
  expect(prompt.files.value).toEqual([]);
});
