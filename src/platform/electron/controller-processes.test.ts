/*
 * Runs ControllerProcesses over a real child process in place of the shell's own, since killing is
 * done by process id and needs something that can die. The mocked fork hands out the child that
 * was started before each test, and records the program and options it was called with.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ControllerProcesses } from "./controller-processes.ts";

/**
 * Mocks are lifted above the imports, so what their factory uses has to be lifted as well.
 */
const shell = vi.hoisted(() => ({ child: null as unknown }));
const fork = vi.hoisted(() => vi.fn((_program: string, _args: string[], _options: object) => shell.child));
vi.mock("electron", () => ({ utilityProcess: { fork } }));

/** A process that hangs: it heeds no polite signal. */
let child: ChildProcess;

beforeEach(async () => {
  // The word is printed after the handler is set, so once it arrives the process surely ignores
  // SIGTERM.
  const script = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000); console.log('up')";
  child = spawn(process.execPath, ["-e", script], { stdio: ["ignore", "pipe", "inherit"] });
  shell.child = child;
  await once(child.stdout!, "data");
});
afterEach(() => void child.kill("SIGKILL"));

test("a controller that hangs can be ended, and ending it twice is no fault", async () => {
  const controller = new ControllerProcesses().spawn("main.js", [], { env: {}, name: "Test" });
  const exited = new Promise((resolve) => controller.onExit(resolve));
  controller.kill();
  await exited;
  expect(child.signalCode).toBe("SIGKILL");
  // The process id is gone by now, so the signal throws inside, and the catch there swallows it.
  expect(() => controller.kill()).not.toThrow();
});

test("the controller of an installed build starts from beside the archive, and takes no other for a folder", () => {
  const entry = "/Applications/Tarnwick.app/Contents/Resources/app.asar/dist/controller/main.js";
  new ControllerProcesses().spawn(entry, [], { env: {}, name: "Test" });
  expect(fork.mock.lastCall![0]).toBe(entry.replace("app.asar", "app.asar.unpacked"));
  expect(fork.mock.lastCall![2]).toMatchObject({ env: { ELECTRON_NO_ASAR: "1" } });
});

test("a fatal error of a controller is no error of main, and every controller ends with it", async () => {
  const controllers = new ControllerProcesses();
  controllers.spawn("main.js", [], { env: {}, name: "Test" });
  // An emitter throws an "error" that has no listener, so this passes only because spawn added
  // one.
  expect(() => child.emit("error", "FatalError", "heap", "{}")).not.toThrow();
  controllers.killAll();
  await once(child, "exit");
});
