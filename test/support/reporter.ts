/*
 * Adds a summary after Vitest's own report. It walks the tests of all modules once, gathering
 * counts, the names of flaky tests and what skipped tests lacked, and prints after the default
 * reporter has finished, so that the counts come last.
 */
import type { TestCase, TestModule } from "vitest/node";
import { DefaultReporter } from "vitest/node";

/** Vitest's own report, closed by one plain line that counts and names what was retried, and by what the machine lacked. */
export default class ClosingLineReporter extends DefaultReporter {
  override onTestRunEnd(...args: Parameters<DefaultReporter["onTestRunEnd"]>): void {
    super.onTestRunEnd(...args);
    const [modules, errors] = args;
    const count = { passed: 0, failed: 0, skipped: 0 };
    const lacks = new Set<string>();
    const late: string[] = [];
    for (const test of testsOf(modules)) {
      const { state } = test.result();
      // A test that is neither passed nor failed, such as one still pending, counts as skipped.
      count[state === "passed" || state === "failed" ? state : "skipped"] += 1;
      if (test.diagnostic()?.flaky) late.push(test.fullName);
      // A test name ending in "(lacks docker)" gives "docker"; the set names it once however many
      // tests lack it.
      const lack = / \(lacks ([^)]+)\)/.exec(test.fullName)?.[1];
      if (lack && state === "skipped") lacks.add(lack);
    }
    // Errors outside tests count too, a module once however many it has: 2 failed tests, 1
    // unhandled error and a module with 3 errors make 4.
    count.failed += errors.length + modules.filter((module) => module.errors().length > 0).length;
    if (lacks.size > 0) console.log(`Skipped, because this machine lacks: ${[...lacks].join(", ")}`);
    const retried = late.length > 0 ? `; passed only at a later try: ${late.join(", ")}` : "";
    console.log(`${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped${retried}`);
  }
}

function* testsOf(modules: readonly TestModule[]): Iterable<TestCase> {
  for (const module of modules) yield* module.children.allTests();
}
