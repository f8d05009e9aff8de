/*
 * Gives each delivery verb its icon; the Record type makes a verb added without an icon fail type
 * checking.
 */
import { PhArrowLineDown, PhArrowLineUp, PhGitCommit, PhGitMerge, PhGitPullRequest } from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { DeliveryVerb } from "./work-places.ts";

export const verbIcons: Record<DeliveryVerb, Component> = {
  commit: PhGitCommit,
  merge: PhGitMerge,
  push: PhArrowLineUp,
  "pull-request": PhGitPullRequest,
  pull: PhArrowLineDown,
};
