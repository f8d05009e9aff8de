/*
 * Builds the command palette entries that open or update a thread's pull requests. One filter
 * picks the repositories that still need one, and the commands hand that same list to openPr when
 * they run. The refs are read at the time of the call, so the entries have to be built anew when
 * they change.
 */
import type { PaletteCommand } from "../../../shell/base/app-chrome.ts";
import { needsPullRequest } from "../repos/workspace-repo.ts";
import type { LocalDelivery } from "./local-delivery.ts";

/** What the palette offers for the thread's pull requests; nothing while something is at work. */
export function pullRequestCommands({
  busy,
  isWorking,
  openPr,
  repos,
}: Pick<LocalDelivery, "busy" | "isWorking" | "openPr" | "repos">): PaletteCommand[] {
  const eligible = repos.value.filter(needsPullRequest);
  if (eligible.length === 0 || isWorking.value || busy.value) return [];
  // Looks at all repositories, not just the eligible ones: one open pull request with commits
  // behind it changes the label and drops the draft command.
  const hasOpen = repos.value.some(
    ({ commitCount, prs }) => commitCount > 0 && prs.some(({ status }) => status === "open"),
  );
  const several = eligible.length > 1 ? "s" : "";
  const open: PaletteCommand = {
    id: "thread:open-prs",
    label: hasOpen ? "Update PR" : `Open PR${several}`,
    description: "Push this thread’s commits and sync its GitHub pull request.",
    icon: "i-ph-git-pull-request",
    keywords: "pr pull request create push github",
    shortcut: "r",
    run: () => openPr({ repos: eligible }),
  };
  if (hasOpen) return [open];
  return [
    open,
    {
      id: "thread:open-draft-prs",
      label: `Open draft PR${several}`,
      description: "Push this thread’s commits and open a draft pull request that is not ready for review yet.",
      icon: "i-ph-file-dashed",
      keywords: "pr pull request draft create push github wip",
      run: () => openPr({ repos: eligible, draft: true }),
    },
  ];
}
