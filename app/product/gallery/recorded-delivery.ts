/*
 * Holds one fixed state of delivery, with two commits and an open pull request that cannot be
 * merged. Commits hang on `COMMIT_STAGE`, the id that recorded-thread.ts gives to its commit
 * stage, and `shop` ties commits, repository name and pull request together. Changing either in
 * one place would cut that tie.
 */
import type { ThreadDelivery } from "../transcript/stages/thread-delivery.ts";
import { COMMIT_STAGE } from "./recorded-thread.ts";

const commit = { repoId: "shop", filesChanged: 2 };

/** What became of the recorded thread's work. */
export const recordedDelivery: ThreadDelivery = {
  commitsByRun: new Map([
    [
      COMMIT_STAGE,
      [
        {
          ...commit,
          id: "1",
          sha: "a41f09c0",
          shortSha: "a41f09c",
          message: "Take tax rates from the service\n\nAnd",
          additions: 43,
          deletions: 12,
        },
        {
          ...commit,
          id: "2",
          sha: "7be2d100",
          shortSha: "7be2d10",
          message: "Refund with the rate of the order",
          additions: 18,
          deletions: 4,
        },
      ],
    ],
  ]),
  repoNameById: new Map([["shop", "fjordwool/web-shop"]]),
  // Only the first commit counts as merged, so both cases are there. Months count from zero: 5 is
  // June.
  mergeOf: ({ id }) => (id === "1" ? { sha: "c0ffee12", mergedAt: new Date(Date.UTC(2026, 5, 18)) } : undefined),
  pullRequests: [
    {
      repoId: "shop",
      number: 431,
      url: "https://github.com/fjordwool/web-shop/pull/431",
      ghRepoFullName: "fjordwool/web-shop",
      reading: {
        prStatus: "open",
        needsUpdate: false,
        loading: false,
        error: false,
        status: {
          canMerge: false,
          mergeable: false,
          checks: { failed: 0, pending: 3 },
          mergeBlockReason: "It conflicts.",
        },
      },
    },
  ],
  pullRequestsStatus: "Needs attention",
  pullRequestsNeedAttention: true,
  operation: null,
  pendingBaseUpdate: { stageRunId: "later" },
  baseUpdateBusy: false,
  // Has no effect here, so `pendingBaseUpdate` stays as it is after a call.
  updateBase() {},
};
