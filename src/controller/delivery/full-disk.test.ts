/*
 * Repeats a commit on a small disk with different amounts of room until it succeeds, and checks
 * after each try that the repository is unchanged and intact.
 */
import { expect, test } from "vitest";
import { copiedRepository } from "#test/copied-repository.ts";
import { describeWith } from "#test/machine.ts";
import { smallDisk } from "#test/small-disk.ts";
import { putFile } from "#test/thread-copy.ts";
import { sentenceOf } from "../base/sentence-of.ts";

const MOST_STEPS = 50;

describeWith("the right to mount a disk", "a full disk", () => {
  test("wherever a commit runs out of room, the repository stays as it was and the person hears why", async () => {
    const disk = await smallDisk();
    const { commit, copyRoot, git, look } = await copiedRepository({ "hats.txt": "1\n" }, disk.folder);
    const text = "They are for sale.\n".repeat(100);
    for (let number = 0; number < 120; number++) await putFile(copyRoot, `hats/${number}`, `${number}\n${text}`);
    const before = look();
    const outcomes: string[] = [];
    while (outcomes.at(-1) !== "committed" && outcomes.length < MOST_STEPS) {
      // The amount grows by 12,288 with each try: 0, 12,288, 24,576 and so on, so the commit can
      // fail at different steps.
      disk.fill(outcomes.length * 12_288);
      const outcome = await commit().then(
        ({ status }) => status,
        (error) => sentenceOf(error, ""),
      );
      disk.free();
      outcomes.push(outcome);
      expect(look()).toEqual(before);
      git("fsck", "--strict");
    }
    // Several failures must have come first, or the test would have shown little. The set below
    // proves that they all gave the same sentence.
    expect(outcomes.length).toBeGreaterThan(3);
    expect(new Set(outcomes)).toEqual(new Set(["The disk is full. Free some space, then try again.", "committed"]));
  });
});
