/*
 * Holds the state of a form for adding an MCP server, checks it while the person types, and sends
 * it. The computed values read the raw text, missing gathers the first thing that stands in the
 * way, and submit does nothing until missing is empty. Then add picks the call by kind and
 * sign-in. The caller has to call close when the form goes away, since that silences a late
 * success and ends a browser sign-in.
 */
import { computed, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { checkRemoteMcpUrl, REMOTE_MCP_URL_MESSAGES } from "#lib/mcp/connect-rules.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { McpSettings } from "../../shell/services/mcp/mcp-settings.ts";
import { commandParts, parseKeyValueLines } from "./typed-values.ts";

/** What the person types for a server of their own. It is kept here until the server is added, and nowhere else. */
export function createCustomServer(settings: McpSettings, onCreated: () => unknown) {
  const kind = ref<"remote" | "local">("remote");
  const name = ref("");
  const description = ref("");
  const url = ref("");
  const signIn = ref<"oauth" | "bearer" | "headers">("oauth");
  const token = ref("");
  const headers = ref("");
  const command = ref("");
  const environment = ref("");
  const busy = ref(false);
  const error = ref("");
  let isClosed = false;

  const readHeaders = computed(() => parseKeyValueLines(headers.value, "headers"));
  const readCommand = computed(() => commandParts(command.value));
  const readEnvironment = computed(() => parseKeyValueLines(environment.value, "environment"));
  const urlError = computed(() => {
    if (url.value.trim() === "") return undefined;
    // OAuth counts as a credential from the start, the other two only once something is typed.
    // With "bearer" and a blank token, hasCredential is false.
    const given = { oauth: true, bearer: token.value.trim() !== "", headers: headers.value.trim() !== "" };
    const { problem } = checkRemoteMcpUrl(url.value, { hasCredential: given[signIn.value] });
    return problem ? REMOTE_MCP_URL_MESSAGES.form[problem] : undefined;
  });
  /** What is still to be filled in or mended. */
  const missing = computed(() => {
    if (name.value.trim() === "") return "Enter a name first.";
    if (kind.value === "local") {
      if (command.value.trim() === "") return "Enter the command first.";
      return readCommand.value.error ?? readEnvironment.value.error;
    }
    if (url.value.trim() === "") return "Enter the address first.";
    // Faulty header lines block only while headers are the chosen sign-in, so text left over from
    // another choice does no harm.
    return urlError.value ?? (signIn.value === "headers" ? readHeaders.value.error : undefined);
  });
  const waitsForBrowser = computed(() => busy.value && kind.value === "remote" && signIn.value === "oauth");

  function add(): Promise<{ error?: string }> {
    const server = {
      name: name.value.trim(),
      ...(description.value.trim() && { description: description.value.trim() }),
    };
    if (kind.value === "local") {
      // parts is absent when the command has an error. submit has refused that case through
      // missing, so the default only satisfies the type.
      const { parts = [] } = readCommand.value;
      return settings.addCustom({
        kind: "local",
        ...server,
        command: parts,
        environment: readEnvironment.value.values,
      });
    }
    const remote = { ...server, mcpServerUrl: url.value.trim() };
    if (signIn.value === "oauth") return settings.authorizeCustom(remote);
    // A blank token becomes undefined, so the server is added without one.
    const credentials =
      signIn.value === "bearer"
        ? { accessToken: token.value.trim() || undefined }
        : { headers: readHeaders.value.values };
    return settings.addCustom({ kind: "remote", ...remote, ...credentials });
  }

  async function submit(): Promise<void> {
    if (busy.value || missing.value) return;
    busy.value = true;
    error.value = "";
    try {
      const added = await add();
      // After close neither a toast nor onCreated may follow.
      if (isClosed) return;
      // An error in the result still counts as created, so onCreated runs. Only a thrown failure
      // skips it and shows its text in error.
      if (added.error) toast.error(added.error);
      else toast.success(`${name.value.trim()} connected`);
      onCreated();
    } catch (failure) {
      error.value = failureMessage(failure, "Could not create custom MCP server");
    }
    busy.value = false;
  }

  return {
    kind,
    name,
    description,
    url,
    urlError,
    signIn,
    token,
    headers,
    readHeaders,
    command,
    readCommand,
    environment,
    readEnvironment,
    busy,
    waitsForBrowser,
    error,
    missing,
    submit,
    /** The person closed the form: what they typed is gone, and a sign-in that waits for the browser ends. */
    close(): void {
      isClosed = true;
      // Must look at waitsForBrowser, as only a running OAuth sign-in has something to cancel;
      // other requests run on.
      if (waitsForBrowser.value) settings.cancelAuthorize({ custom: true });
    },
  };
}
