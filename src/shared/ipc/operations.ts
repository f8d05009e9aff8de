/*
 * Merges the operation maps of the separate areas into one object keyed by operation name, and
 * derives from it both the compile-time types and the runtime name check. Since the types, the
 * name list and the guard all read that one object, an operation added to a merged map reaches
 * them without an edit here. Names have to be unique across the maps, because a later spread
 * silently replaces an earlier entry of the same name.
 */
import type { z } from "zod";
import { aiCredentials } from "./ai-credentials.ts";
import { app } from "./app.ts";
import { artifacts } from "./artifacts.ts";
import { classifier } from "./classifier.ts";
import { comments } from "./comments.ts";
import { conversation } from "./conversation.ts";
import { database } from "./database.ts";
import { delivery } from "./delivery.ts";
import { environment } from "./environment.ts";
import { forum } from "./forum.ts";
import { github } from "./github.ts";
import { goals } from "./goals.ts";
import { mcp } from "./mcp.ts";
import { notifications } from "./notifications.ts";
import { onePassword } from "./onepassword.ts";
import { previewCapture } from "./preview-capture.ts";
import { projects } from "./projects.ts";
import { provider } from "./provider.ts";
import { review } from "./review.ts";
import { runQueue } from "./run-queue.ts";
import { runs } from "./runs.ts";
import { sandboxSecrets } from "./sandbox-secrets.ts";
import { savedPrompts } from "./saved-prompts.ts";
import { skills } from "./skills.ts";
import { storage } from "./storage.ts";
import { streams } from "./streams.ts";
import { tarn } from "./tarn.ts";
import { tarnAutonomy } from "./tarn-autonomy.ts";
import { tarnWorkers } from "./tarn-workers.ts";
import { templates } from "./templates.ts";
import { terminal } from "./terminal.ts";
import { threads } from "./threads.ts";
import { todos } from "./todos.ts";
import { usage } from "./usage.ts";
import { wakeups } from "./wakeups.ts";
import { wiki } from "./wiki.ts";
import { wireframes } from "./wireframes.ts";
import { workspace } from "./workspace.ts";

/** Everything that a window may ask of the application. */
export const operations = {
  ...runQueue,
  ...storage,
  ...usage,
  ...database,
  ...app,
  ...previewCapture,
  ...projects,
  ...threads,
  ...savedPrompts,
  ...skills,
  ...runs,
  ...conversation,
  ...provider,
  ...streams,
  ...classifier,
  ...workspace,
  ...terminal,
  ...environment,
  ...review,
  ...delivery,
  ...notifications,
  ...comments,
  ...wiki,
  ...mcp,
  ...aiCredentials,
  ...sandboxSecrets,
  ...onePassword,
  ...wireframes,
  ...forum,
  ...templates,
  ...artifacts,
  ...github,
  ...goals,
  ...tarn,
  ...tarnAutonomy,
  ...tarnWorkers,
  ...wakeups,
  ...todos,
};

/**
 * A union of literal names, which holds only while the object keeps its inferred type; annotating
 * it as a record with string keys would widen this to string and lose the request and reply type
 * of each name.
 */
export type OperationName = keyof typeof operations;
/** What a caller passes: fields that have a default may be left out. */
export type OperationRequest<Name extends OperationName> = z.input<(typeof operations)[Name]["request"]>;
/** The request once it is checked: trimmed, with its defaults filled in. */
export type CheckedRequest<Name extends OperationName> = z.output<(typeof operations)[Name]["request"]>;
/**
 * The reply as it stands after parsing, so defaults and transforms of the reply schema are already
 * applied.
 */
export type OperationReply<Name extends OperationName> = z.output<(typeof operations)[Name]["reply"]>;

/**
 * Object.keys is typed as returning plain strings, hence the cast. The list is built once, when
 * the module loads, in the order of the spreads.
 */
export const operationNames = Object.keys(operations) as OperationName[];

/**
 * Narrows an unknown value to a name that can index the operations. The string test comes first
 * because Object.hasOwn turns its key into a string, so the array ["projects.list"] would
 * otherwise pass. Own keys alone count: "toString" is inherited and gives false.
 */
export function isOperationName(name: unknown): name is OperationName {
  return typeof name === "string" && Object.hasOwn(operations, name);
}
