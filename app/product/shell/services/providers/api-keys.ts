/*
 * Wraps the bridge's credential operations in a client and keeps a reactive list of key summaries
 * on top of it. The store reads the list on creation and on `refresh`; `create` and `remove` pass
 * through to the client and then await `onChange`, without touching the list themselves.
 * Separately, `readApiKeyVariables` asks once for the variables that may hold keys.
 */
import { type Ref, ref, shallowRef } from "vue";
import type { ApiCredentialSummary, ApiCredentialTest, ApiKeyVariable } from "#ipc/ai-credentials.ts";
import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";

type NewCredential = OperationRequest<"aiCredentials.create">;

export type ApiCredentialsClient = {
  list(): Promise<ApiCredentialSummary[]>;
  create(input: NewCredential): Promise<ApiCredentialSummary>;
  remove(id: string): Promise<void>;
  test(id: string): Promise<ApiCredentialTest>;
};

export function createApiCredentialsClient(bridge: WindowBridge): ApiCredentialsClient {
  return {
    list: () => callOperation(bridge, "aiCredentials.list"),
    create: (input) => callOperation(bridge, "aiCredentials.create", input),
    async remove(id) {
      // Awaited without a return, so callers get no value from the operation.
      await callOperation(bridge, "aiCredentials.delete", { id });
    },
    test: (id) => callOperation(bridge, "aiCredentials.test", { id }),
  };
}

/**
 * Where keys are found on a desktop that cannot save them; null where it can, and until that is known: saving refuses
 * what it must.
 */
export function readApiKeyVariables(bridge: WindowBridge): Readonly<Ref<readonly ApiKeyVariable[] | null>> {
  // A shallow ref reacts when the list is replaced, not when an entry in it is changed.
  const variables = shallowRef<readonly ApiKeyVariable[] | null>(null);
  // A failure leaves null, the same as a desktop that can save keys.
  callOperation(bridge, "aiCredentials.variables").then(
    (known) => {
      variables.value = known;
    },
    () => {},
  );
  return variables;
}

export type ApiKeyStore = ReturnType<typeof createApiKeyStore>;

/** The API keys that this Mac holds. The keys themselves go to main and never come back. */
export function createApiKeyStore(
  client: ApiCredentialsClient,
  { onChange = async () => {} }: { onChange?: () => Promise<void> } = {},
) {
  /** Null until they were read once. */
  const credentials = shallowRef<ApiCredentialSummary[] | null>(null);
  const error = ref<string | null>(null);

  async function refresh(): Promise<void> {
    try {
      // The error is cleared only after a good read. When the read fails, the earlier list stays
      // beside the new error.
      credentials.value = await client.list();
      error.value = null;
    } catch (failure) {
      error.value = failureMessage(failure, "The keys could not be read.");
    }
  }
  void refresh();

  return {
    credentials,
    error,
    refresh,
    async create(input: Omit<NewCredential, "engine">): Promise<ApiCredentialSummary> {
      // `engine` comes last, so it is "api" whatever the input carries.
      const created = await client.create({ ...input, engine: "api" });
      // Reached only when the key was created; a refusal goes to the caller and `onChange` is not
      // called.
      await onChange();
      return created;
    },
    async remove(id: string): Promise<void> {
      await client.remove(id);
      await onChange();
    },
    test: client.test,
    holder: "this Mac",
    noKeyStatus: { text: "No key on this Mac.", badge: null },
  };
}
