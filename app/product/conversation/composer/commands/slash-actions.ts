/*
 * Builds the list of slash actions for one composer out of what its surroundings offer: the
 * pickers, the modes, the page and the commands of the palette. Whatever is absent removes its
 * action from the list, so a listed action can call what it needs without asking again. The list
 * is a computed, and each entry's `run` closes over the picker, mode list or palette command that
 * was found when the list was last built. Actions with arguments first try to match these to one
 * candidate, and otherwise open the place where a choice can be made.
 */
import {
  PhArrowClockwise,
  PhChartBar,
  PhClockCountdown,
  PhCompass,
  PhGauge,
  PhPencilSimple,
  PhPlus,
  PhRobot,
  PhStack,
} from "@phosphor-icons/vue";
import { type Component, type ComputedRef, computed, type Ref } from "vue";
import { type IconName, icons } from "#kit/icons.ts";
import { toast } from "#kit/toast.ts";
import type { ReasoningLevel } from "#shared/product/model-effort.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import type { PaletteCommand } from "../../../shell/base/app-chrome.ts";
import type { ModeOption } from "../../../shell/services/capabilities/composer-modes.ts";
import { matchCommandArgument } from "./match-command-argument.ts";

/** Something that the window does at once when its name is written after `/`. */
export type SlashAction = {
  /**
   * `parseSlashInput` lowercases the written word and compares it with this and the aliases as
   * they stand, so both have to be in lower case.
   */
  slug: string;
  aliases?: readonly string[];
  title: string;
  icon: Component;
  argumentHint?: string;
  description: string;
  /** Whether it has a use for the words behind its name. Others stay in the prompt. */
  takes?(args: string): boolean;
  run(args: string): unknown;
};

/** The model and effort pickers of a composer, as commands use them. */
export type PickerCommands = {
  options(): readonly { value: string; label: string; searchText: string }[];
  select(engineId: string): void;
  open(query: string): void;
  effortLevels(): readonly { value: ReasoningLevel; label: string }[];
  selectEffort(level: ReasoningLevel): void;
  openEffort(): void;
};

export type StatisticsSection = "overview" | "context";

/** What a thread's page does for its composer's commands. Absent is what it can't do. */
export type ThreadPageActions = {
  threadId: string;
  newThread(): unknown;
  rename?: ((title: string) => unknown) | undefined;
  /** Sends the person's last prompt once more. */
  retry?: (() => unknown) | undefined;
  wakeups?: (() => unknown) | undefined;
  /** Chooses what the statistics show when they open. */
  showStatistics?: ((section: StatisticsSection) => void) | undefined;
  /** Whether the thread can tell what its latest run was given. */
  hasRunContext?: boolean | undefined;
};

type ActionContext = {
  /**
   * Null leaves out `model` and `effort`, which is why their code may use `picker!`.
   */
  picker: PickerCommands | null;
  modes: Readonly<Ref<readonly ModeOption[]>>;
  setMode(mode: ThreadModeSetting): void;
  /** Leads to where the mode is chosen. */
  openModes(): void;
  page: ThreadPageActions | null;
  paletteCommands: Readonly<Ref<readonly PaletteCommand[]>>;
};

/** The actions that can be written in one composer now. */
export function useComposerSlashActions(context: ActionContext): ComputedRef<SlashAction[]> {
  const { picker, modes, setMode, openModes, page, paletteCommands } = context;

  const model: SlashAction = {
    slug: "model",
    aliases: ["models", "m"],
    title: "Switch model",
    icon: PhRobot,
    argumentHint: "[name]",
    description: "Pick the model for the next runs, or name one.",
    // Words that name no single model still serve, as the query that the picker opens with.
    takes: () => true,
    run(args) {
      // A blank argument, one that fits no model and one that fits several all give null here, so
      // bare `/model` opens the picker with an empty query.
      const option = matchCommandArgument(args, picker!.options(), (candidate) => candidate);
      if (option) picker!.select(option.value);
      else picker!.open(args);
    },
  };
  // Shared by `takes` and `run`, so that words are accepted and carried out by the same match.
  const effortLevel = (args: string) => matchCommandArgument(args, picker!.effortLevels(), (candidate) => candidate);
  const effort: SlashAction = {
    slug: "effort",
    aliases: ["reasoning"],
    title: "Set effort",
    icon: PhGauge,
    argumentHint: "[level]",
    description: "How hard the model reasons on the next runs.",
    // One word is taken even if no level is called that, and `run` then opens the picker. Several
    // words are taken only if they name exactly one level, and no words at all give false.
    takes: (args) => isWord(args) || effortLevel(args) !== null,
    run(args) {
      const level = effortLevel(args);
      if (level) picker!.selectEffort(level.value);
      else picker!.openEffort();
    },
  };
  // A function of the usable modes, since the hint lists them and the match must not reach a mode
  // that can't be chosen now. Labels `Ask` and `Plan` would give the hint `[ask|plan]`.
  const mode = (usable: readonly ModeOption[]): SlashAction => ({
    slug: "mode",
    title: "Switch mode",
    icon: PhCompass,
    argumentHint: `[${usable.map(({ label }) => label.toLowerCase()).join("|")}]`,
    description: "Ask, plan, implement, or let Tarn decide per prompt.",
    takes: (args) => isWord(args) || matchCommandArgument(args, usable, (candidate) => candidate) !== null,
    run(args) {
      const option = matchCommandArgument(args, usable, (candidate) => candidate);
      // Leaves before the toast, which may only report a mode that was really set.
      if (!option) return openModes();
      setMode(option.value);
      toast.success(`${option.label} mode`);
    },
  });

  /** An action that a command of the palette carries out. */
  const paletteAction = (id: string, action: Omit<SlashAction, "run">, before = () => {}): SlashAction[] => {
    // Read while the computed list is being built, so the list follows the palette: an id that
    // isn't registered gives an empty array, which the spread in `ofPage` turns into no entry.
    const command = paletteCommands.value.find((candidate) => candidate.id === id);
    if (!command) return [];
    // `before` has to come first: it tells the page which section to show, and the palette command
    // then opens the statistics.
    const run = () => {
      before();
      return command.run();
    };
    return [{ ...action, run }];
  };
  const archive = (): SlashAction[] => {
    // Title, icon and description are taken from the palette's command, so both places name it
    // alike. The description falls back to an empty string because `SlashAction` requires one.
    const command = paletteCommands.value.find(({ id }) => id === "thread:archive");
    if (!command) return [];
    const { label: title, icon, description = "", run } = command;
    return [{ slug: "archive", title, icon: iconOf(icon), description, run: () => run() }];
  };
  // Both sections open through the same palette command and differ only in what `showStatistics`
  // is told beforehand. Without that callback neither is offered.
  const statistics = (section: StatisticsSection, action: Omit<SlashAction, "run">) =>
    page?.showStatistics ? paletteAction("thread:workspace-stats", action, () => page.showStatistics?.(section)) : [];

  const ofPage = ({ newThread, rename, retry, wakeups, hasRunContext }: ThreadPageActions): SlashAction[] => [
    {
      slug: "new",
      aliases: ["clear", "reset"],
      title: "New thread",
      icon: PhPlus,
      description: "Start a new thread; this one stays where it is.",
      // The wrapper drops the written words, which `newThread` has no parameter for.
      run: () => newThread(),
    },
    ...only(rename, (run) => ({
      slug: "rename",
      aliases: ["title"],
      title: "Rename thread",
      icon: PhPencilSimple,
      argumentHint: "[title]",
      description: "Name this thread, or edit its title in the header.",
      // `rename` itself is the `run` here, so it receives the words as the title, and an empty
      // string when there are none.
      takes: () => true,
      run,
    })),
    ...archive(),
    ...only(retry, (run) => ({
      slug: "retry",
      aliases: ["again", "redo"],
      title: "Retry last prompt",
      icon: PhArrowClockwise,
      description: "Send your last prompt again with the current model and settings.",
      run: () => run(),
    })),
    ...paletteAction("thread:workspace-changes", {
      slug: "diff",
      aliases: ["changes"],
      title: "Open changes",
      icon: icons["i-ph-git-commit"],
      description: "What this thread changed, in the Changes tab.",
    }),
    ...statistics("overview", {
      slug: "usage",
      aliases: ["cost", "spend", "tokens"],
      title: "Show usage",
      icon: PhChartBar,
      description: "Tokens, cost and time for each prompt, in the Stats tab.",
    }),
    ...(hasRunContext
      ? statistics("context", {
          slug: "context",
          aliases: ["ctx"],
          title: "Show context",
          icon: PhStack,
          description: "What the latest run handed the model: context window, system prompt and history.",
        })
      : []),
    ...only(wakeups, (run) => ({
      slug: "wakeups",
      aliases: ["schedules"],
      title: "Wake-ups and schedules",
      icon: PhClockCountdown,
      description: "What the agent scheduled on this thread; cancel one.",
      run: () => run(),
    })),
  ];

  // `picker` and `page` are fixed when the composable is called; modes, palette commands and
  // whatever reactive state the picker reads are looked at again for each new list.
  return computed(() => {
    // Only the state `unavailable` takes a mode out; a mode in another state can still be named.
    const usable = modes.value.filter(({ availability }) => availability.state !== "unavailable");
    // The order here is the order of the list. `effort` needs a picker that has levels at the
    // moment, so it can come and go.
    return [
      ...(picker ? [model] : []),
      ...(picker && picker.effortLevels().length > 0 ? [effort] : []),
      ...(usable.length > 0 ? [mode(usable)] : []),
      ...(page ? ofPage(page) : []),
    ];
  });
}

/** A single word was meant for the command, also when it names nothing there is. */
const isWord = (args: string) => /^\S+$/.test(args.trim());

/**
 * Gives an array of one or none for spreading, and hands `action` the callback with `undefined`
 * already ruled out.
 */
const only = <Run>(run: Run | undefined, action: (run: Run) => SlashAction): SlashAction[] =>
  run ? [action(run)] : [];

/**
 * A string is a name to look up in `icons`; a component is used as it is.
 */
const iconOf = (icon: IconName | Component): Component => (typeof icon === "string" ? icons[icon] : icon);
