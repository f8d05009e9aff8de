type Handler = (request: Request) => Promise<Response>;
/** The shell adds the origin of the page that asks. Unlike a header, that page has no say in it. */
type ShellRequest = Request & { initiatorOrigin?: string | null };

/**
 * Serves a scheme to its own pages only, and gives each request their origin as its header. Documents that the
 * application shows in a sandbox have the origin "null"; what no page asked for has none.
 */
export function forOwnPages(scheme: string, handler: Handler): Handler {
  return async (request: ShellRequest) => {
    const { initiatorOrigin } = request;
    if (initiatorOrigin === undefined) {
      request.headers.delete("origin");
      return handler(request);
    }
    const origin = String(initiatorOrigin);
    if (origin !== "null" && !origin.startsWith(`${scheme}://`)) return new Response(null, { status: 403 });
    request.headers.set("origin", origin);
    return handler(request);
  };
}
