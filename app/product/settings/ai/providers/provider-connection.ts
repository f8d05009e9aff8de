/*
 * Turns what is known about a provider into the words and offers of the settings: a badge, a
 * description, steps and commands. `toProviderConnection` puts the whole entry together, taking
 * the description from one function and the rest from `describeProviderConnection`, which can also
 * be called alone. That one settles the special cases first, namely a running check, API keys and
 * Marlow, and then goes by the state. Nothing here keeps state or runs a command; the result
 * depends on the detail and the place alone.
 */
import type { ProviderDetail } from "#ipc/provider.ts";
import type { Tone } from "#kit/tones.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";

export type ConnectionBadge = { label: string; variant: "success" | "neutral" | "warning" | "error" | "info" };

/** How a provider stands, and what the person has to do about it. */
export type ConnectionState = {
  badge: ConnectionBadge;
  /**
   * Sentences to read, in order. They are empty where the badge or the description says enough.
   */
  steps: readonly string[];
  /** For the person to run in a terminal. */
  commands: readonly string[];
  /** Another way, for whoever does not want to take these steps. */
  alternative?: string;
  /** Official pages that the steps speak of, without their `https://`. */
  pages?: readonly string[];
  /**
   * True only for a provider that is not running and whose `recovery` includes "start".
   */
  canStart: boolean;
};

export type ProviderConnection = ConnectionState & {
  id: ProviderId;
  name: string;
  description: string;
  state: ProviderDetail["state"];
  checking: boolean;
};

/**
 * The words in which the two command-line agents differ, so that their sentences can be shared.
 */
type AgentWords = {
  tool: string;
  company: string;
  subscription: string;
  /**
   * In the order of use. For Claude Code the second entry is typed at the tool's own prompt, not
   * in the shell.
   */
  signIn: readonly string[];
};

const CODEX: AgentWords = {
  tool: "Codex",
  company: "OpenAI",
  subscription: "ChatGPT",
  signIn: ["codex login"],
};
const CLAUDE: AgentWords = {
  tool: "Claude Code",
  company: "Anthropic",
  subscription: "Claude",
  signIn: ["claude", "/login"],
};

const PULL = "ollama pull qwen3:4b";

/**
 * The record has to name a tone for each variant, so a new variant does not compile until it has
 * one.
 */
export const badgeTones: Record<ConnectionBadge["variant"], Tone> = {
  success: "success",
  neutral: "neutral",
  warning: "attention",
  error: "danger",
  info: "active",
};

export const providerNames: Readonly<Record<ProviderId, string>> = {
  codex: "Codex",
  claude: "Claude Code",
  ollama: "Ollama",
  marlow: "Marlow",
  api: "API keys",
};

/**
 * Where the words appear, which changes what they can point to. Left out, it means the settings on
 * a desktop that can save keys.
 */
type Place = {
  onboarding?: boolean;
  /** False on a desktop without a keychain. */
  savesKeys?: boolean;
};

/** A provider as the list of connections draws it. */
export function toProviderConnection(detail: ProviderDetail, place: Place = {}): ProviderConnection {
  const { provider, state } = detail;
  // The spread adds the badge, steps and offers, and has no field in common with those set above
  // it.
  return {
    id: provider,
    name: providerNames[provider],
    description: descriptionOf(detail),
    state,
    checking: state === "checking",
    ...describeProviderConnection(detail, place),
  };
}

function descriptionOf({ provider, state, message, billing }: ProviderDetail): string {
  // Here no step says what is wrong.
  if (state === "error" || state === "unsupported") return message;
  // Comes after the check for errors, so that API keys in trouble still show their message.
  if (provider === "api") return "";
  const agent = agentOf(provider);
  // Ollama and Marlow are no agents and have no account to speak of.
  if (!agent) return "runs models on this Mac";
  if (state === "api-key-only") return `no ${agent.subscription} sign-in`;
  // Any billing but "api-key", even none yet, reads as the subscription.
  return billing === "api-key"
    ? `billed per token to your ${agent.company} account`
    : `your ${agent.subscription} subscription`;
}

function agentOf(provider: ProviderId): AgentWords | null {
  return provider === "codex" ? CODEX : provider === "claude" ? CLAUDE : null;
}

export function describeProviderConnection(
  detail: ProviderDetail,
  { onboarding = false, savesKeys = true }: Place = {},
): ConnectionState {
  const { provider, state, message, recovery, billing } = detail;
  // Fills in empty steps and commands and no start. `rest` is spread last, so a case names only
  // what it has to add.
  const say = (
    label: string,
    variant: ConnectionBadge["variant"],
    rest: Partial<Omit<ConnectionState, "badge">> = {},
  ): ConnectionState => ({ badge: { label, variant }, steps: [], commands: [], canStart: false, ...rest });

  // Comes before the provider is looked at, so a running check reads the same for whichever it is.
  if (state === "checking") return say("Checking…", "neutral");
  // Each path in this block returns, so the code below never deals with API keys.
  if (provider === "api") {
    // The keys are there, but not yet a list of their models.
    if (state === "no-models") return say("Setup needed", "neutral", { steps: [message] });
    // Without a keychain the person can't save a key here, so the steps speak of the terminal or
    // point to the section below instead of asking for one.
    if (!savesKeys)
      return state === "ready"
        ? say("Models available", "success", { steps: ["The key comes from the terminal that started Tarnwick."] })
        : say("Setup needed", "neutral", { steps: ["The section below tells how to use a model provider’s key."] });
    return state === "ready"
      ? say("Models available", "success", {
          steps: [
            "Use Test below to verify the key with your provider. A test makes a small API request and may incur a charge.",
          ],
        })
      : say("Setup needed", "neutral", {
          steps: [
            "Save a model provider’s key below, then choose a quick helper model. Test checks the key with your provider and may incur a small charge.",
          ],
        });
  }
  // The server's own message serves as the step, because the advice below is written for Ollama.
  // Only a ready Marlow goes on to the `switch`.
  if (provider === "marlow" && state !== "ready") {
    return say(state === "no-models" ? "No usable model" : "Setup needed", "warning", { steps: [message] });
  }

  const agent = agentOf(provider);
  // Has no default. "checking" has returned already, and with strict null checks a state added
  // later fails to compile until it has a case.
  switch (state) {
    case "ready":
      return say(billing === "api-key" ? "Ready · API key" : "Ready", "success");
    case "not-installed":
      return say("Not installed", "neutral", installation(provider));
    case "signed-out": {
      // Claude Code signs in from inside the tool, so its two commands can't be run one after the
      // other in the shell.
      const way = provider === "claude" ? "run claude, then type /login" : "run the command below";
      return say("Sign-in needed", "warning", {
        steps: [`In a terminal, ${way}. Tarn uses the CLI’s existing sign-in; you do not enter your password here.`],
        commands: agent?.signIn ?? [],
        ...(agent && {
          alternative: `Using an API key instead? ${keyWay(onboarding, savesKeys)}`,
        }),
      });
    }
    case "api-key-only": {
      // A provider without agent words would get those of Codex here.
      const { tool, company, subscription, signIn } = agent ?? CODEX;
      return say("API key found", "warning", {
        steps: [
          `Use the API key: Tarn runs ${tool} on it, billed per token to your ${company} account. You can stop using it here any time.`,
          `Or sign in with your ${subscription} subscription in a terminal, then check again.`,
        ],
        commands: signIn,
      });
    }
    case "not-running":
      return say("Not running", "warning", {
        steps: ["Ollama is installed but not running."],
        canStart: recovery.includes("start"),
      });
    case "no-models":
      // A context that is too small goes first. If `recovery` held both "context" and "pull",
      // pulling would not be mentioned.
      return recovery.includes("context")
        ? say("Context too small", "warning", {
            steps: [
              "Raise Ollama's context length to 32K or more (Ollama settings, or OLLAMA_CONTEXT_LENGTH=32768 and restart Ollama), then check again. Tarn never changes Ollama's settings.",
            ],
          })
        : say("No usable model", "warning", {
            steps: [
              "Pull a model that supports tools with at least 32K of context (Tarn never downloads models for you), then check again.",
            ],
            commands: [PULL],
          });
    // Carries no step, since `descriptionOf` already shows the provider's message; the same goes
    // for the error below.
    case "unsupported":
      return say("Not supported", "warning");
    case "error":
      return say("Problem", "error");
  }
}

/**
 * The promise about the shell is made only where keys can be saved. In the set-up that gives
 * "Choose API key above. No shell configuration is needed."
 */
function keyWay(onboarding: boolean, savesKeys: boolean): string {
  const way = onboarding ? "Choose API key above." : "Add it in the API keys section below.";
  return savesKeys ? `${way} No shell configuration is needed.` : way;
}

/**
 * The commands run from first to last: the install, then what signs the person in. Spreading
 * `signIn` keeps them the same as those shown when only the sign-in is lacking.
 */
function installation(provider: ProviderId): Pick<ConnectionState, "steps" | "commands" | "pages"> {
  if (provider === "codex") {
    return {
      steps: [
        "Install the Codex command-line tool, then sign in with ChatGPT. The install command needs Node.js (nodejs.org); the official guide also offers other install methods.",
      ],
      commands: ["npm install -g @openai/codex", ...CODEX.signIn],
      pages: ["nodejs.org", "developers.openai.com/codex/cli"],
    };
  }
  if (provider === "claude") {
    return {
      steps: ["Install Claude Code, then run claude. At its prompt, type /login and sign in with your Claude account."],
      commands: ["curl -fsSL https://claude.ai/install.sh | bash", ...CLAUDE.signIn],
      pages: ["code.claude.com/docs/en/setup"],
    };
  }
  // What remains is Ollama, since API keys and Marlow were answered before the `switch` could ask
  // for an installation.
  return {
    steps: [
      "Download Ollama using the official link below, drag it to Applications, then open it. Pull the example model below when you are ready.",
    ],
    commands: [PULL],
    pages: ["ollama.com/download"],
  };
}
