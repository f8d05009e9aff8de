import { APICallError } from "ai";
import { isPublicServer } from "#lib/network/public-address.ts";

/** What the person reads while a run waits for the network, and when it has waited in vain. */
export const MODEL_UNREACHABLE =
  "The model can’t be reached. Check this Mac’s connection. Some networks want you to sign in on a web page first.";
const SERVER_UNREACHABLE =
  "The model’s server can’t be reached. Check that it is on, and that System Settings → Privacy & Security → Local Network allows Tarnwick to reach it.";

/** The same for a request that failed. A Mac without leave for the local network says that there is no way to its hosts. */
export function unreachableText(error: unknown): string {
  const cause = APICallError.isInstance(error) && !isPublicServer(error.url) ? error.cause : null;
  const isKeptFrom = cause instanceof Error && "code" in cause && cause.code === "EHOSTUNREACH";
  return isKeptFrom ? SERVER_UNREACHABLE : MODEL_UNREACHABLE;
}
