/*
 * Offers palette commands that begin a prompt by filling a short text into the page's composer.
 * They are there only while a composer exists and is empty, so that choosing one doesn't replace
 * what somebody wrote.
 */
import { PhAt, PhBookmarkSimple, PhFlask, PhTarget } from "@phosphor-icons/vue";
import { usePalette } from "../../../shell/base/shell-layout.ts";

const STARTERS = [
  {
    id: "composer:saved-prompts",
    label: "Use a saved prompt",
    description: "Begin with one of your prompts, a skill or a command.",
    icon: PhBookmarkSimple,
    keywords: "slash template snippet library",
    text: "/",
  },
  {
    id: "composer:mention",
    label: "Ask a specialist or another model",
    description: "Get a read-only answer beside the work.",
    icon: PhAt,
    keywords: "mention second opinion consult",
    text: "@",
  },
  {
    id: "composer:goal",
    label: "Set a goal",
    description: "Agree on what counts as done before the work begins.",
    icon: PhTarget,
    keywords: "criteria success until",
    text: "/goal ",
  },
  {
    id: "composer:deep-test",
    label: "Test from end to end",
    description: "Have the branch tried out against what it was built to do.",
    icon: PhFlask,
    keywords: "deep test qa verify",
    text: "/deep-test ",
  },
];

/** Lets the palette begin a prompt while the page's composer is empty. */
export function useStarterCommands(
  composer: () => { isEmpty: boolean; hasMentions: boolean; fill(text: string): void } | null,
): void {
  usePalette().registerCommands("composer", () => {
    // Asked again on each run of the callback, since the page's composer can change or be gone.
    const target = composer();
    if (!target?.isEmpty) return [];
    // `@` is of use only where the composer has mentions. `text` is split off so that the
    // palette's entry doesn't carry it; `run` fills it in.
    return STARTERS.filter(({ text }) => text !== "@" || target.hasMentions).map(({ text, ...command }) => ({
      ...command,
      run: () => target.fill(text),
    }));
  });
}
