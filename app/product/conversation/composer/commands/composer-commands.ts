import { computed, onScopeDispose, shallowRef, watch } from "vue";
import type { CommandScope } from "../../../shell/services/capabilities/slash-commands.ts";
import { useProductServices } from "../../../shell/services/host/product-services.ts";
import { BUILTIN_SLASH_COMMANDS, type SlashCommand, SPECIAL_SLASH_COMMANDS } from "./slash-command.ts";

type CommandsOptions = {
  /** Whether the person is writing one. */
  wanted: () => boolean;
  /** For which thread or project the prompt is. */
  scope: () => CommandScope | null;
  /** The commands without a text of their own that nothing here would answer. */
  withheld?: () => readonly SlashCommand["source"][];
};

/** The commands that can be written in a composer: the application's own, then those of the person. */
export function useComposerCommands({ wanted, scope, withheld = () => [] }: CommandsOptions) {
  const { composer } = useProductServices();
  const own = shallowRef<readonly SlashCommand[]>([]);
  const life = new AbortController();
  onScopeDispose(() => life.abort());

  async function load(): Promise<void> {
    try {
      own.value = await composer.open().options.slashCommands(scope() ?? undefined, { signal: life.signal });
    } catch (error) {
      if (!life.signal.aborted) console.info("The person's own commands could not be read", error);
    }
  }
  let loading: Promise<void> | null = null;
  // Anew each time: skills and saved prompts change while a composer is open.
  watch(wanted, (isWanted) => {
    if (isWanted) loading = load();
  });

  return {
    commands: computed(() => {
      const built = [...BUILTIN_SLASH_COMMANDS, ...SPECIAL_SLASH_COMMANDS].filter(
        ({ source }) => !withheld().includes(source),
      );
      return [...built, ...besides(built, own.value)];
    }),
    /** Resolves once the person's own commands are known, as far as they can be. */
    loaded(): Promise<void> {
      loading ??= load();
      return loading;
    },
  };
}

/** The person's commands, with a number where the name is one of the application's: "Review" is what many call theirs. */
export function besides(built: readonly SlashCommand[], own: readonly SlashCommand[]): SlashCommand[] {
  const isIn = (commands: readonly SlashCommand[], name: string) => commands.some(({ slug }) => slug === name);
  return own.map((command) => {
    if (!isIn(built, command.slug)) return command;
    let number = 2;
    while (isIn(own, `${command.slug}-${number}`)) number++;
    return { ...command, slug: `${command.slug}-${number}` };
  });
}
