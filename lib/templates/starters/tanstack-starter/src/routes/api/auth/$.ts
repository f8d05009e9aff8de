/*
 * Passes GET and POST requests under /api/auth/ to the auth library, which picks the action
 * itself.
 */
import { createFileRoute } from "@tanstack/react-router";
import { auth } from "../../../server/auth.ts";

const handle = ({ request }: { request: Request }) => auth.handler(request);

export const Route = createFileRoute("/api/auth/$")({ server: { handlers: { GET: handle, POST: handle } } });
