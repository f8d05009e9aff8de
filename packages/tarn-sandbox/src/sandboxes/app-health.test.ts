/*
 * Checks the status and note that reading a sandbox gives each app, from its age, its answers over
 * HTTP, its exit codes and the ports it listens on. The tests change the scripted world between
 * reads and move its clock with `pass`, so no real time goes by.
 */
import { expect, test, vi } from "vitest";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";

/**
 * `web` has two startup commands, so that one can fail while the other still runs.
 */
const APPS = "apps: {web: {port: 3000, startup: [serve, watch]}, gone: {startup: serve, when: {exists: missing}}}";

test("an app has three minutes to answer, but none once it was up", async () => {
  const { engine, pass, unitOf, world } = scriptedSandbox(APPS);
  const web = async () => {
    const status = await engine.read(THREAD);
    return status.state === "ready" ? status.apps[0] : status;
  };
  // A 502 does not count as an answer from the app, while the 404 further down does.
  world.answers = async () => 502;
  await engine.start(THREAD);
  expect(await web()).toMatchObject({ status: "starting", readyAt: null });
  // 180,000 ms are the three minutes, after which "starting" turns into "unhealthy".
  await pass(180_000);
  expect(await web()).toMatchObject({ status: "unhealthy", readyAt: null });

  world.answers = async () => 404;
  // Taken before the read that first finds the app up, as that moment becomes `readyAt`.
  const readyAt = new Date(world.now).toISOString();
  expect(await web()).toMatchObject({ status: "up", readyAt, hostUrl: "http://127.0.0.1:43000" });
  await engine.restart(THREAD, "web");
  expect(await web()).toMatchObject({ status: "up" });
  const answers = vi.fn(() => Promise.reject(new Error("refused")));
  world.answers = answers;
  // Each request would be in the app's log.
  expect(await web()).toMatchObject({ status: "up" });
  // So soon after a good answer the app is not asked again. A minute later it is, and the failure
  // shows at once, with `readyAt` kept.
  expect(answers).not.toHaveBeenCalled();
  await pass(60_000);
  expect(await web()).toMatchObject({ status: "unhealthy", readyAt });

  world.units.set("web", { ...unitOf("web"), exitCodes: [1] });
  const note = "1 of 2 startup commands failed; 1 is still running.";
  expect(await web()).toMatchObject({ status: "error", exitCode: 1, note });
  // The code that is not zero is reported, not the first. With no command left running there is no
  // note.
  world.units.set("web", { ...unitOf("web"), alive: false, exitCodes: [0, 137] });
  expect(await web()).toMatchObject({ status: "error", exitCode: 137, note: null });
  world.units.set("web", { ...unitOf("web"), exitCodes: [0, 0] });
  expect(await web()).toMatchObject({ status: "exited", exitCode: 0 });
});

test("an app that does not listen on its port says so, and on which it does", async () => {
  const { engine, unitOf, world } = scriptedSandbox("apps: {web: {port: 3000, startup: serve}}");
  await engine.start(THREAD);
  world.answers = () => Promise.reject(new Error("refused"));
  const noteOn = async (ports: number[]) => {
    world.units.set("web", { ...unitOf("web"), port: null, ports });
    const status = await engine.read(THREAD);
    return status.state === "ready" && status.apps[0]!.note;
  };
  expect(await noteOn([])).toBe("Not listening on 3000 yet.");
  const note = "It listens on 5173 and 24678, not on 3000 as apps.yml says. Change one of the two.";
  expect(await noteOn([5173, 24_678])).toBe(note);
  // One match among the ports is enough, whatever else the app listens on.
  expect(await noteOn([3000, 24_678])).toBeNull();
});

test("an app whose condition is not met does not start, and says why", async () => {
  const { engine, news } = scriptedSandbox(APPS);
  const status = await engine.start(THREAD, "gone");
  const note = "Not started: missing does not exist in the workspace (when.exists).";
  expect(status).toMatchObject({ apps: [{}, { status: "stopped", note }] });
  // The container is created before the condition is looked at, but nothing is launched in it.
  expect(news()).toEqual(["created container 1"]);
});
