import type { TierBuild } from "#ipc/environment.ts";
import type { TierProgress } from "#sandbox/images/tiers/tier-progress.ts";
import { Emitter } from "#shared/emitter.ts";

/** How the builds of projects' images stand. */
export class TierBuilds {
  readonly #builds = new Map<string, Partial<Record<TierBuild["tier"], TierBuild>>>();
  readonly #progress = new Emitter<[TierProgress]>();

  record(progress: TierProgress): void {
    const { projectId, tier, state, label, step } = progress;
    const at = new Date().toISOString();
    const builds = this.#builds.get(projectId) ?? {};
    const before = builds[tier];
    const isNew = !before || (state === "building" && before.state !== "building");
    const startedAt = isNew ? at : before.startedAt;
    this.#builds.set(projectId, {
      ...builds,
      [tier]: { tier, state, label, ...(step && { step }), startedAt, updatedAt: at },
    });
    this.#progress.tell(progress);
  }

  /** Gives the function that stops following. */
  follow(projectId: string, listener: (progress: TierProgress) => void): () => void {
    return this.#progress.on((progress) => {
      if (progress.projectId === projectId) listener(progress);
    });
  }

  /** The build to show; null before any. */
  view(projectId: string): TierBuild | null {
    const { L1, L2 } = this.#builds.get(projectId) ?? {};
    // A run may wait for it.
    if (L1?.state === "building") return L1;
    return L2 ?? L1 ?? null;
  }

  /** Waits for a project's tools with a run that needs them, and tells it of the steps of their build. */
  async awaitToolchain(
    projectId: string,
    awaitL1: () => Promise<boolean>,
    onProgress: (progress: string) => void,
  ): Promise<"ready" | "built" | "failed"> {
    let wasBuilt = false;
    const unfollow = this.follow(projectId, ({ tier, state, label, step }) => {
      if (tier !== "L1" || state !== "building") return;
      wasBuilt = true;
      onProgress(step ? `${label} (step ${step})` : label);
    });
    try {
      if (!(await awaitL1())) return "failed";
      return wasBuilt ? "built" : "ready";
    } finally {
      unfollow();
    }
  }
}
