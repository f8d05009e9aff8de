import { closeSync, openSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { expect, test } from "vitest";
import { describeWith } from "#test/machine.ts";
import { smallDisk } from "#test/small-disk.ts";
import { writeWhole } from "./write-whole.ts";

describeWith("the right to mount a disk", "a full disk", () => {
  test("a line that finds the disk full is whole once there is room", async () => {
    const disk = await smallDisk();
    const path = join(disk.folder, "events.ndjson");
    const file = openSync(path, "a");
    const lines = ["first", "second"].map((word) => Buffer.from(`${word.repeat(2_000)}\n`));
    writeWhole(file, lines[0]!);
    disk.fill();
    // This thread stands still until then.
    const free = `setTimeout(() => require("node:fs").rmSync(${JSON.stringify(join(disk.folder, "ballast"))}), 300)`;
    const worker = new Worker(free, { eval: true });
    writeWhole(file, lines[1]!);
    closeSync(file);
    await worker.terminate();
    expect(readFileSync(path, "utf8")).toBe(lines.join(""));
  });
});
