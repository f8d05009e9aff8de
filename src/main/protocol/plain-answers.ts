/**
 * Builds the bare refusals that the protocol handlers share, a new Response for each call because
 * a body can be consumed only once.
 */
export function notFound(): Response {
  return new Response("Not found", { status: 404 });
}

export function forbidden(): Response {
  return new Response("Forbidden", { status: 403 });
}

export function methodNotAllowed(): Response {
  return new Response("Method not allowed", { status: 405 });
}
