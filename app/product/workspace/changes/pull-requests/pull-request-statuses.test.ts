/*
 * Tests the reading of pull request statuses at two levels. The first test drives the composable
 * with a clock of its own and a scripted fetch, and checks to the millisecond when GitHub is asked
 * again. The second opens the built page in a browser with scripted answers, reads what blocks the
 * merge, and closes the pull request after a first failure.
 */
import { expect, test, vi } from "vitest";
import { effectScope, nextTick, ref, shallowRef } from "vue";
import type { PullRequestStatus } from "#ipc/delivery.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail } from "#test/scripted-bridge.ts";
import { openCommentedThread, THREAD } from "../../../transcript/comments/fixtures/commented-thread.ts";
import { type OpenItem, usePullRequestStatuses } from "./pull-request-statuses.ts";

/**
 * Serves as the tip, the pushed commit and the pull request's head alike, so nothing is left to
 * push.
 */
const sha = "a".repeat(40);
/**
 * By itself this is an answer that holds for a minute: open, mergeable, no check pending. `more`
 * replaces whole fields, so whoever gives `checks` or `review` has to give all of it.
 */
const status = (more: Partial<PullRequestStatus> = {}): PullRequestStatus => ({
  state: "open",
  merged: false,
  mergeable: true,
  canMerge: false,
  mergeBlockReason: "",
  checks: { passed: 0, failed: 0, pending: 0, open: [] },
  review: { decision: null, threads: [] },
  ...more,
});

test("GitHub is asked as often as its answer may have changed, and late answers count for nothing", async () => {
  const openItems = shallowRef<OpenItem[]>([{ repoDir: "", number: 1 }]);
  // An object, so that the `now` handed over below reads the time anew at each call.
  const clock = { now: 0 };
  const fetchStatus = vi.fn(async () => status());
  const onChanged = vi.fn();
  const scope = effectScope();
  // The composable sets up watchers outside a component, so a scope has to own them. `active` is
  // false, which means no timer runs and each request comes from a call in this test.
  const { refreshOpen, statusEntry } = scope.run(() =>
    usePullRequestStatuses({ openItems, fetchStatus, onChanged, active: ref(false), now: () => clock.now }),
  )!;
  /** After so many seconds GitHub is asked again, and no sooner. */
  const askedAfter = async (seconds: number, next: PullRequestStatus | Error) => {
    const asked = fetchStatus.mock.calls.length;
    // One millisecond before the last answer runs out nothing may be asked; the millisecond added
    // below makes it due.
    clock.now += seconds * 1_000 - 1;
    await refreshOpen();
    expect(fetchStatus).toHaveBeenCalledTimes(asked);
    clock.now += 1;
    // Set only now and for one call, so that the answer goes to the request that is expected.
    fetchStatus.mockImplementationOnce(async () => {
      if (next instanceof Error) throw next;
      return next;
    });
    // Two calls at once may cost one request only: the second joins the batch that the first
    // began.
    await Promise.all([refreshOpen(), refreshOpen()]);
    expect(fetchStatus).toHaveBeenCalledTimes(asked + 1);
  };
  await refreshOpen();
  const unclear = status({ mergeable: null });
  // Each number is how long the answer before it holds. The plain first answer holds 60 seconds.
  // Unclear ones hold 3, then 6, then 12, doubling each time. A pending check gives 20 and ends
  // the row of unclear answers, so the next unclear one starts at 3 again.
  for (const [seconds, next] of [
    [60, unclear],
    [3, unclear],
    [6, unclear],
    [12, status({ checks: { passed: 0, failed: 0, pending: 1, open: [] } })],
    [20, unclear],
    [3, new Error("Offline.")],
  ] as const)
    await askedAfter(seconds, next);
  // A failed read keeps the last status beside its error, so the page still has something to show.
  expect(statusEntry(openItems.value[0]!)).toEqual({ loading: false, error: "Offline.", status: unclear });
  expect(onChanged).not.toHaveBeenCalled();
  // After an error the wait is 20 seconds, although the status that was kept is still unclear.
  await askedAfter(20, status({ state: "closed" }));
  expect(onChanged).toHaveBeenCalledOnce();

  // The closed answer holds a minute. Then a request is begun, and its item leaves the list before
  // the request is awaited.
  clock.now += 60_000;
  const late = refreshOpen();
  openItems.value = [];
  await nextTick();
  await late;
  // Whatever the request brought, no entry may remain for an item that is not listed.
  expect(statusEntry({ repoDir: "", number: 1 })).toBeUndefined();
  scope.stop();
});

describeWith("Chromium", "an open pull request", () => {
  const app = builtPage("index.html");

  test("tells what keeps it from its merge, and is closed once the person has confirmed", async () => {
    const url = "https://github.com/shop/hats/pull/7";
    const pull = { repoFullName: "shop/hats", headRepoFullName: "shop/hats", headBranch: "tarn/hats", number: 7, url };
    // The scripted state reads this at each call, so once it is false the next answer lists no
    // pull request.
    let isOpen = true;
    // Six checks are open, and the first five of them have failed. The page shows five and puts
    // the sixth behind a link.
    const open = Array.from({ length: 6 }, (_, index) => ({ name: `check ${index}`, url: null, failed: index < 5 }));
    // Without a line the place is the path alone, so the text has to end in `hats.ts` with no
    // number after it.
    const thread = { commentId: 9, excerpt: "Stop at the first.", author: "grace", path: "hats.ts", line: null };
    const { bridge, page } = await openCommentedThread(app, {
      stored: [],
      answer: "Done.",
      answers: {
        "delivery.syncPullRequests": () => ({ changed: false }),
        "delivery.pullRequestStatus": () =>
          status({
            checks: { passed: 9, failed: 5, pending: 1, open },
            review: { decision: "CHANGES_REQUESTED", threads: [thread] },
          }),
        "delivery.closePullRequest": () => fail("failed", "GitHub CLI is not signed in."),
        "delivery.state": () => ({
          kind: "git",
          repos: [
            {
              dir: "",
              name: "hats",
              branch: "tarn/hats",
              baseSha: "b".repeat(40),
              tipSha: sha,
              identity: { name: "Ada", email: "ada@example.com", source: "settings" },
              uncommitted: false,
              isCommitting: false,
              leftOut: [],
              refusal: null,
              commits: [],
              merge: { state: "none" },
              remote: {
                name: "origin",
                url: "https://github.com/shop/hats.git",
                github: "shop/hats",
                githubPush: "shop/hats",
                pushedSha: sha,
                ahead: false,
                refusal: null,
              },
              pullRequests: isOpen
                ? [{ ...pull, baseBranch: "main", title: "Hats", status: "open", draft: false, headSha: sha }]
                : [],
            },
          ],
        }),
      },
    });
    await page
      .getByRole("button", { name: /^Changes/ })
      .first()
      .click();
    const place = page.locator("[data-place=remote]");
    await place.getByText("Needs attention").waitFor();
    const checks = place.getByRole("region", { name: "Checks" });
    expect(await checks.getByTestId("workspace-pr-blocker-check").count()).toBe(5);
    expect(await checks.getByRole("link", { name: "1 more on GitHub" }).getAttribute("href")).toBe(`${url}/checks`);
    const review = place.getByTestId("workspace-pr-blocker-thread");
    // The link leads to the comment itself: `commentId` 9 becomes the anchor `discussion_r9`.
    expect(await review.getAttribute("href")).toBe(`${url}#discussion_r9`);
    expect(await review.textContent()).toMatch(/Stop at the first\.\s*grace · hats\.ts$/);

    await place.getByRole("button", { name: "Close PR…" }).click();
    const dialog = page.getByRole("dialog", { name: "Close PR #7" });
    // Searched within the dialog, as the button that opened it has nearly the same name.
    await dialog.getByRole("button", { name: "Close PR" }).click();
    // After a failure the dialog stays open and tells the reason, so the person can try again from
    // there.
    await dialog.getByRole("alert").getByText("GitHub CLI is not signed in.").waitFor();
    // Replaces the failing answer before the second click, and lets the pull request vanish from
    // the state along with it.
    bridge.answers["delivery.closePullRequest"] = () => {
      isOpen = false;
      return { closed: true };
    };
    await dialog.getByRole("button", { name: "Close PR" }).click();
    await dialog.waitFor({ state: "detached" });
    await place.getByText("Close PR").waitFor({ state: "detached" });
    // Both attempts were sent, the failed one and the one that worked, with the same request.
    expect(bridge.requests("delivery.closePullRequest")).toEqual(
      Array(2).fill({ threadId: THREAD, repoDir: "", number: 7 }),
    );
  });
});
