import { hash } from "node:crypto";
import { posix } from "node:path";
import { sandboxFile } from "../../sandbox-file.ts";
import { embeddedFile } from "../embedded-file.ts";

export type SupabasePart = "db" | "rest" | "auth" | "storage" | "mail" | "realtime" | "functions" | "gateway";

/** What a part runs; with a Dockerfile it is built here. */
export type PartImage = { image: string; dockerfile?: string };

export const SUPABASE_IMAGES: Readonly<Record<SupabasePart, PartImage>> = {
  db: built("db"),
  rest: { image: "postgrest/postgrest:v14.17" },
  auth: built("auth"),
  storage: built("storage"),
  mail: { image: "axllent/mailpit:v1.31.2" },
  realtime: { image: "supabase/realtime:v2.134.10" },
  functions: built("functions"),
  gateway: built("gateway"),
};

/** Named by its text, so that a changed one is built anew. */
function built(part: SupabasePart): PartImage {
  const folder = `definition/supabase/images/${part}`;
  const dockerfile = sandboxFile(`${folder}/Dockerfile`).replace(
    /^COPY (\S+) (\S+)$/gm,
    (_, file: string, path: string) => embeddedFile(sandboxFile(posix.join(folder, file)), path),
  );
  return { image: `tarn/supabase-${part}:${hash("sha256", dockerfile).slice(0, 20)}`, dockerfile };
}
