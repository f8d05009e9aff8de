import { createFileRoute } from "@tanstack/react-router";
import { database } from "../../server/database.ts";

/** Answers once the app can reach its database. */
export const Route = createFileRoute("/api/health")({
  server: {
    handlers: {
      GET: async () => {
        await database.query("SELECT 1");
        return Response.json({ ok: true });
      },
    },
  },
});
