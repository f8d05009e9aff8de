/*
 * Connects MCP servers in two ways: with credentials that the person typed, or by signing in at
 * the provider's page. Typed credentials are normalized, then sealed, and the controller receives
 * the ciphertext with the facts about it. A sign-in starts a flow in the controller, opens its
 * page in the browser, if need be after a question, and then waits for the flow by its id.
 */
import type { McpSignIn } from "../controller-api/main-members.ts";
import { localMcpCredential, remoteMcpCredential } from "./mcp-credential.ts";
import { RejectedRequest } from "./rejected-request.ts";
import type { Routes } from "./route.ts";
import type { RouteContext } from "./route-context.ts";

/** New MCP connections. Main seals their credentials, so that the controller never sees one. */
export const mcpRoutes = {
  "mcp.connect": async ({ typeId, environment, ...remote }, { controller, secrets }) => {
    // An empty environment object is still truthy and selects the local form; the token and
    // headers are then ignored. Taking `payload` out by name keeps the clear text out of `facts`,
    // which goes to the controller.
    const { payload, ...facts } = environment ? localMcpCredential(environment) : remoteMcpCredential(remote);
    return controller.connectMcp({
      typeId,
      authMethod: facts.kind === "local" ? "manual_env" : "manual_bearer",
      ciphertext: await secrets.sealMcpCredential(payload),
      facts,
    });
  },
  "mcp.createCustom": async (request, { controller, secrets }) => {
    const server = named(request);
    if (request.kind === "local") {
      const { payload, envNames } = localMcpCredential(request.environment);
      const ciphertext = await secrets.sealMcpCredential(payload);
      return controller.createCustomMcp({ kind: "local", ...server, command: request.command, ciphertext, envNames });
    }
    const { payload, hasToken, headerNames } = remoteMcpCredential(request);
    return controller.createCustomMcp({
      kind: "remote",
      ...server,
      mcpServerUrl: request.mcpServerUrl,
      ciphertext: await secrets.sealMcpCredential(payload),
      facts: { hasToken, headerNames },
    });
  },
  "mcp.authorize": ({ typeId, instanceUrl }, context) =>
    signIn(instanceUrl ? { typeId, instanceUrl } : { typeId }, context),
  "mcp.authorizeCustom": (request, context) =>
    signIn({ custom: { ...named(request), mcpServerUrl: request.mcpServerUrl } }, context),
} satisfies Partial<Routes>;

/**
 * Leaves out an empty description just like a missing one, so the controller gets no "" for it.
 */
function named({ name, description }: { name: string; description?: string | undefined }) {
  return description ? { name, description } : { name };
}

/** The provider's page sends the browser back to the controller, so no token passes through main. */
async function signIn(input: McpSignIn, { controller, message, openExternal }: RouteContext) {
  const { flowId, stranger, url } = await controller.startMcpOAuth(input);
  // Must come before the next line, where `new URL(url)` would throw on a text that is no URL.
  if (!isWebLink(url)) throw new RejectedRequest("The provider’s sign-in page is not a web link.");
  // With a null `stranger` there is nothing to ask, and the page opens at once. Otherwise a
  // refusal cancels the flow instead of opening the page.
  if (stranger === null || (await isTrusted(stranger, new URL(url).host, message))) await openExternal(url);
  else await controller.cancelMcpOAuth("custom" in input ? { custom: true } : { typeId: input.typeId });
  // Also reached after a cancel, so the window gets its result from the controller in both cases.
  return controller.awaitMcpOAuth({ flowId });
}

async function isTrusted(stranger: string, page: string, message: RouteContext["message"]): Promise<boolean> {
  const answer = await message({
    type: "warning",
    message: `Let ${stranger} use your account at ${page}?`,
    detail: `You would sign in at ${page}, but this server has the sign-in sent to ${stranger}, which ${page} does not name as its own. Go on only if you know that both belong together.`,
    buttons: ["Cancel", "Sign in"],
    default: 0,
    cancel: 0,
  });
  // The answer is an index into `buttons`: 1 is "Sign in". Index 0 is both the default and the
  // cancel choice, so closing the question counts as a no. Reordering the buttons means changing
  // all three numbers.
  return answer === 1;
}

function isWebLink(url: string): boolean {
  return URL.canParse(url) && ["http:", "https:"].includes(new URL(url).protocol);
}
