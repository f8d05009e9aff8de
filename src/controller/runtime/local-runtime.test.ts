import { expect, test, vi } from "vitest";
import { DockerUnavailable } from "#sandbox/adapters/docker/docker-program.ts";
import { type DockerOptions, DockerTimeout } from "#sandbox/adapters/docker/runner.ts";
import { DockerLocator } from "#sandbox/adapters/docker/workspace/location.ts";
import type { ImageState } from "#sandbox/images/image-state.ts";
import type { LocalRuntimeOptions, PrepareOptions } from "./local-runtime.ts";
import { LocalRuntime } from "./local-runtime.ts";

const location = { endpoint: "unix:///docker.sock", daemonId: "daemon", arch: "x86_64" };

/**
 * By default Docker answers and the engine is there, but the image is missing and is not
 * downloaded by itself. An option replaces the whole default entry: who overrides `containers` has
 * to give `lastLocation` too.
 */
function withRuntime(options: Partial<LocalRuntimeOptions> = {}) {
  const preparations: (PrepareOptions & { end(isReady: boolean): void })[] = [];
  const runtime = new LocalRuntime({
    containers: { location: async () => location, lastLocation: location },
    imageStanding: async () => "missing",
    prepareImage(_location, preparation) {
      // Stays pending until the test calls `end`, which keeps the runtime in its preparing state
      // for as long as a test needs.
      const { promise, resolve } = Promise.withResolvers<boolean>();
      preparations.push({ ...preparation, end: resolve });
      return promise;
    },
    automaticDownload: false,
    engineBundle: () => ({ state: "ready", message: "" }),
    log: () => {},
    ...options,
  });
  return { runtime, preparations };
}

const building: ImageState = {
  phase: "building",
  detail: "",
  progress: { label: "Downloading Ubuntu", step: "1/20", startedAt: 1 },
};

// `toEqual` also fails on a `recovery` that a row does not list. "Install Docker." is not the
// exact `DOCKER_MISSING` text, so that row expects none.
test.each<[string, Partial<LocalRuntimeOptions>, object]>([
  [
    "everything",
    { imageStanding: async () => "current" },
    { state: "ready", message: "Docker and the sandbox image are ready." },
  ],
  [
    "no engine program",
    { engineBundle: () => ({ state: "missing", message: "Run the build." }) },
    { state: "error", message: "Run the build." },
  ],
  [
    "no Docker",
    {
      containers: { location: () => Promise.reject(new DockerUnavailable("Install Docker.")), lastLocation: null },
    },
    { state: "docker-unavailable", message: "Install Docker." },
  ],
  [
    "a Docker that ended since it was seen",
    {
      containers: {
        // The first call comes without a refresh and succeeds. Only after the image check fails
        // does the runtime ask again with `refresh`, and this failure then takes the place of the
        // check's own, so the status names Docker and not the image.
        location: async ({ refresh } = {}) => {
          if (refresh) throw new DockerUnavailable("Docker is not running.");
          return location;
        },
        lastLocation: location,
      },
      imageStanding: () => Promise.reject(new Error("Cannot connect to the Docker daemon.")),
    },
    { state: "docker-unavailable", message: "Docker is not running." },
  ],
  [
    "an image that cannot be checked",
    { imageStanding: () => Promise.reject(new Error("?")) },
    { state: "error", message: "Tarnwick could not check the sandbox image. Check Docker, then try again." },
  ],
  [
    "no image",
    {},
    {
      state: "image-missing",
      message: "The sandbox image is built on this Mac the first time a run needs it (several minutes and a few GB).",
    },
  ],
])("with %s the status says so", async (_, options, status) => {
  expect(await withRuntime(options).runtime.status()).toEqual(status);
});

// The status finds no image and starts a preparation that only downloads. The run must not begin a
// second one beside it, nor give up when it fails.
test("a run joins the download of the start, and builds the image when that fails", async () => {
  const { preparations, runtime } = withRuntime({ automaticDownload: true });
  expect((await runtime.status()).state).toBe("image-building");
  await vi.waitFor(() => expect(preparations).toHaveLength(1));
  const onProgress = vi.fn();
  const ready = runtime.ensureForRun(onProgress);
  // The run is still waiting for Docker's location here and does not follow the states yet. It
  // hears of this one because `prepareImage` repeats the current building state to whoever joins.
  preparations[0]!.onState(building);
  expect(await runtime.status()).toEqual({
    state: "image-building",
    message: "Preparing the sandbox image: Downloading Ubuntu (step 1/20).",
    progress: { label: "Downloading Ubuntu", step: "1/20", startedAt: 1 },
  });
  // The preparation is cleared before its promise settles, so the waiting run finds none and
  // begins its own with `build` true.
  preparations[0]!.end(false);
  await vi.waitFor(() => expect(preparations.map(({ build }) => build)).toEqual([false, true]));
  preparations[1]!.end(true);
  expect(await ready).toEqual({ built: true });
  expect(onProgress).toHaveBeenCalledWith("Downloading Ubuntu (step 1/20)");
});

test("a failed build is told until another one is tried", async () => {
  const { preparations, runtime } = withRuntime();
  // The expectation is attached before the build fails, so the rejection has a handler by the time
  // it comes.
  const run = expect(runtime.ensureForRun(() => {})).rejects.toThrow("The sandbox image is not available: No space.");
  await vi.waitFor(() => expect(preparations).toHaveLength(1));
  preparations[0]!.onState({ phase: "error", detail: "No space." });
  preparations[0]!.end(false);
  await run;
  // The error state outlives the run: it is cleared by no status call and is looked at before any
  // download is considered.
  expect(await runtime.status()).toMatchObject({ state: "error", recovery: "build-image" });
});

// The first run notes the daemon's id and the time. The second matches `lastLocation` within five
// minutes and skips the image check; `restore` drops the note, which makes the second call of
// `imageStanding`.
test("Docker is not asked again for the next run", async () => {
  const imageStanding = vi.fn(async () => "current" as const);
  const { runtime } = withRuntime({ imageStanding });
  await runtime.ensureForRun(() => {});
  expect(await runtime.ensureForRun(() => {})).toEqual({ built: false });
  expect(imageStanding).toHaveBeenCalledOnce();
  await runtime.restore();
  expect(imageStanding).toHaveBeenCalledTimes(2);
});

// An earlier image counts as present, so runs and the status go on while its replacement is
// prepared in the background. The status alone begins nothing here, since automatic download is
// off.
test("nobody waits for an image that replaces an earlier one", async () => {
  const { preparations, runtime } = withRuntime({ imageStanding: async () => "earlier" });
  expect((await runtime.status()).state).toBe("ready");
  expect(preparations).toHaveLength(0);
  expect(await runtime.ensureForRun(() => {})).toEqual({ built: false });
  await vi.waitFor(() => expect(preparations).toHaveLength(1));
  preparations[0]!.onState(building);
  expect(await runtime.ensureForRun(() => {})).toEqual({ built: false });
  expect((await runtime.status()).state).toBe("ready");
  preparations[0]!.onState({ phase: "error", detail: "No network." });
  preparations[0]!.end(false);
  // `restore` checks the image again and would replace it, but the last attempt is less than an
  // hour old. So there is still one preparation, and its error does not reach the status.
  await runtime.restore();
  expect((await runtime.status()).state).toBe("ready");
  expect(preparations).toHaveLength(1);
});

test("a run waits for a Docker that is busy", async () => {
  const answer = async ([command]: readonly string[], { timeoutMs }: DockerOptions = {}) => {
    // Any limit under 30 seconds times out, except for `context`. `ensureForRun` allows 60
    // seconds, which is enough; a call without a limit would pass as well, since
    // `Number(undefined)` is NaN and compares false.
    if (command !== "context" && Number(timeoutMs) < 30_000) throw new DockerTimeout("Docker did not answer in time.");
    const stdout = JSON.stringify(command === "context" ? location.endpoint : { ID: "daemon", OSType: "linux" });
    return { code: 0, stdout, stderr: "", truncated: false };
  };
  // The real locator is used here, so that the run's limit has to pass through it to reach the
  // command.
  const locator = new DockerLocator(Object.assign(answer, { drain: vi.fn(), inFlight: 0 }));
  const containers = { location: locator.read.bind(locator), lastLocation: null };
  const { runtime } = withRuntime({ containers, imageStanding: async () => "current" });
  expect(await runtime.ensureForRun(() => {})).toEqual({ built: false });
});
