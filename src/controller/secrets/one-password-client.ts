import type { OnePasswordItem, OnePasswordItemSummary } from "#sandbox/secrets/one-password-items.ts";

/** What is asked of 1Password. */
export type OnePasswordClient = {
  vaults: { list(): Promise<{ id: string; title: string }[]> };
  items: {
    list(vaultId: string): Promise<(OnePasswordItemSummary & { state: string })[]>;
    get(vaultId: string, itemId: string): Promise<OnePasswordItem>;
  };
};

type Sdk = {
  createClient(configuration: {
    auth: string;
    integrationName: string;
    integrationVersion: string;
  }): Promise<OnePasswordClient>;
};

/** It is large, few projects use it, and it looks for a program beside itself, so it stays where it is installed. */
const SDK: string = "@1password/sdk";

/** Signs in with a service account's token. */
export async function connectOnePassword(token: string): Promise<OnePasswordClient> {
  const { createClient }: Sdk = await import(SDK);
  return createClient({ auth: token, integrationName: "TarnWick", integrationVersion: "1.0.0" });
}
