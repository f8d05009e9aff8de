import { posix } from "node:path";
import { z } from "zod";
import { LOCAL_DATABASE_VERSION } from "../storage/database.ts";

export const MANIFEST = "manifest.json";
export const DATABASE = "local.sqlite";
/** The folders of the data directory that hold what the person would miss. All others are made anew. */
export const ROOTS = ["workspaces", "workspace-recovery", "wiki", "attachments", "forum-attachments", "artifacts"];
export const BACKUP_EXCLUSIONS = [
  "Saved API, MCP, 1Password and installation credentials; provider sessions; Tarn-generated environment files",
  "External project folders",
  "Docker images, containers and database volumes (export databases separately before moving Macs)",
  "Runtime caches, logs and build scratch directories",
];

export const MAX_ENTRIES = 500_000;
export const MAX_BYTES = 100 * 1024 ** 3;
export const MAX_FILE_BYTES = 16 * 1024 ** 3;
/** Enough for as many entries as there may be, which take some 300 bytes each. */
export const MAX_MANIFEST_BYTES = 256 * 1024 ** 2;
export const TOO_MUCH =
  "The backup exceeds its entry or size limit. Archive threads and reclaim their copies in Settings → Storage, then try again.";
const MAX_PATH = 4_096;

const path = z.string().max(MAX_PATH);
export const entrySchema = z.discriminatedUnion("kind", [
  z.strictObject({ kind: z.literal("directory"), path }),
  z.strictObject({
    kind: z.literal("file"),
    path,
    bytes: z.int().min(0).max(MAX_FILE_BYTES),
    sha256: z.string().regex(/^[0-9a-f]{64}$/),
    executable: z.boolean(),
  }),
  z.strictObject({ kind: z.literal("link"), path, target: z.string().max(MAX_PATH) }),
]);
/** What a backup holds at a path. A link's target is its own text. */
export type Entry = z.infer<typeof entrySchema>;

export const manifestSchema = z.strictObject({
  format: z.literal("tarn-local-app-data"),
  version: z.literal(1),
  databaseVersion: z.int().min(1).max(LOCAL_DATABASE_VERSION),
  createdAt: z.iso.datetime(),
  appVersion: z.string().max(100),
  entries: z.array(entrySchema).max(MAX_ENTRIES),
  excluded: z.array(z.string()).max(30),
});
export type Manifest = z.infer<typeof manifestSchema>;

/** Something that no backup can hold. */
export class Unfit extends Error {}

/** Refuses a path that could lead out of the data directory, or to what a backup does not hold. */
export function checkPath(path: string): void {
  const parts = path.split("/");
  const isSafe =
    Buffer.byteLength(path) <= MAX_PATH &&
    !path.includes("\\") &&
    parts.every((part) => !["", ".", ".."].includes(part) && !hasControlCharacter(part));
  if (!isSafe) throw new Unfit("The backup contains an unsafe path.");
  if (path !== DATABASE && !ROOTS.includes(parts[0]!))
    throw new Unfit("The backup contains an unsupported app-data path.");
}

/** Refuses a link that leads out of the root in which it lies. */
export function checkLink(path: string, target: string): void {
  const [root] = path.split("/");
  const end = posix.join(posix.dirname(path), target).replace(/\/$/, "");
  const isInside =
    target !== "" &&
    !posix.isAbsolute(target) &&
    !target.includes("\\") &&
    !hasControlCharacter(target) &&
    (end === root || end.startsWith(`${root}/`));
  if (!isInside) throw new Unfit("A backup symbolic link points outside its owned data folder.");
}

function hasControlCharacter(text: string): boolean {
  return /[\0-\x1f]/.test(text);
}
