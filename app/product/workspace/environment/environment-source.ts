import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { EnvironmentCard } from "../../shell/services/environment/environment-cards.ts";
import type { AppAction } from "../../shell/services/environment/environment-client.ts";
import type { EnvironmentSecret, SecretScope } from "../../shell/services/environment/environment-secrets.ts";
import type { EnvironmentView } from "../../shell/services/environment/environment-view.ts";

/** What is known of a thread's sandbox until it was read. */
export const CHECKING = {
  present: false,
  statusLabel: "checking status",
  empty: "loading",
  cards: [],
  facts: [],
  ports: [],
} as const;

export type EnvironmentSource = EnvironmentView | typeof CHECKING;

export const unreadable = (error: unknown): EnvironmentSource => ({
  envConfigDivergence: undefined,
  present: false,
  statusLabel: "unavailable",
  empty: "message",
  lacksApps: false,
  message: failureMessage(error, "Could not read environment status."),
  cards: [],
  facts: [],
  ports: [],
});

/** What the person can do with what the environment shows. */
export type EnvironmentHost = {
  control(card: EnvironmentCard, action: AppAction): Promise<void>;
  logs(card: EnvironmentCard, options: { signal: AbortSignal }): Promise<string[]>;
  /** Shows a log elsewhere. Without it the log opens in a dialog. */
  openLog?: ((key: string) => void) | undefined;
  /** The services whose databases can be read here. */
  databaseServices: readonly string[];
  openDatabase(name: string): void;
  /** There when the environment can be started. */
  rerunSetup?: (() => Promise<void>) | undefined;
  /** Has the thread run what its project's apps file declares now. */
  takeOverProjectConfig(): Promise<void>;
  saveSecret(secret: EnvironmentSecret, value: string, scope: SecretScope): Promise<void>;
  removeSecret(secret: EnvironmentSecret, scope: SecretScope): Promise<void>;
  openExternal(url: string): Promise<void>;
  retry(): Promise<void>;
};
