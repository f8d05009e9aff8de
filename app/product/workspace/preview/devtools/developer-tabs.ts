/*
 * Lists the tabs of the developer tools with their counts, taken from what the tab's state has
 * recorded.
 */
import type { PreviewTabState } from "../host/tab-state.ts";

export type DeveloperTab = "elements" | "console" | "network";

/** The parts of the developer tools, with what there is in each. */
export const developerTabs = ({ consoleEntries, pageErrors, networkEntries }: PreviewTabState) => {
  // Two logged errors and one page error count as 3; warnings and other levels don't count.
  const errors = consoleEntries.filter(({ level }) => level === "error").length + pageErrors.length;
  return [
    { value: "elements" as const, label: "Elements" },
    {
      value: "console" as const,
      label: "Console",
      count: errors,
      name: errors ? `Console, ${errors} error${errors === 1 ? "" : "s"}` : undefined,
    },
    { value: "network" as const, label: "Network", count: networkEntries.length },
  ];
};
