import { betterAuth } from "better-auth";
import { tanstackStartCookies } from "better-auth/tanstack-start";
import { database } from "./database.ts";

const { BETTER_AUTH_URL, BETTER_AUTH_ALLOWED_HOSTS, BETTER_AUTH_SECRET } = process.env;
if (!BETTER_AUTH_SECRET) throw new Error("Set BETTER_AUTH_SECRET to a long random text.");

const home = new URL(BETTER_AUTH_URL || `http://localhost:${process.env.PORT || 3000}`);

/** Sign-in with e-mail and password. Its tables are made by `npm run db:migrate`. */
export const auth = betterAuth({
  secret: BETTER_AUTH_SECRET,
  baseURL: {
    allowedHosts: [home.host, ...(BETTER_AUTH_ALLOWED_HOSTS?.split(",").filter(Boolean) ?? [])],
    // Behind a proxy the app itself is spoken to in plain HTTP.
    protocol: home.protocol === "https:" ? "https" : "http",
    fallback: home.origin,
  },
  database,
  emailAndPassword: { enabled: true },
  telemetry: { enabled: false },
  plugins: [tanstackStartCookies()],
});
