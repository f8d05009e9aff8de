import type { SandboxStarter } from "#ipc/threads.ts";
import type { Settings } from "../settings.ts";

/** The choices with which threads were made ahead of their first request. */
export class StarterChoices {
  readonly #settings: Settings;

  constructor(settings: Settings) {
    this.#settings = settings;
  }

  /** Null for a thread that began with its request. */
  starterChoices(threadId: string): SandboxStarter | null {
    return (this.#settings.get(settingKey(threadId)) as SandboxStarter | undefined) ?? null;
  }

  keepStarterChoices(starter: SandboxStarter): void {
    this.#settings.set(settingKey(starter.threadId), starter);
  }
}

function settingKey(threadId: string): string {
  return `sandbox-starter:${threadId}`;
}
