/*
 * Maps requests about artifacts, previews and attachments to the stores that answer them. Every
 * entry goes through `storeEntry`, so its handler runs inside the controller's `admit` and needs
 * no run side. Serving and writing share one schema and one handler, so nothing but the operation
 * name tells them apart here.
 */
import { artifacts as requests } from "#ipc/artifacts.ts";
import { artifactHttpRequest } from "../artifacts/http/request.ts";
import type { OperationEntries } from "./entry.ts";
import { storeEntry } from "./entry.ts";

export const artifactOperations = {
  listArtifacts: storeEntry(requests["artifacts.list"].request, ({ webArtifacts }) => webArtifacts.list()),
  serveArtifact: storeEntry(artifactHttpRequest, ({ artifactHttp }, request) => artifactHttp.serve(request)),
  serveArtifactWrite: storeEntry(artifactHttpRequest, ({ artifactHttp }, request) => artifactHttp.serve(request)),
  artifactPreview: storeEntry(requests["workspace.artifactPreview"].request, ({ artifactPreviews }, target) =>
    artifactPreviews.open(target),
  ),
  listThreadAttachments: storeEntry(requests["runs.threadAttachments"].request, ({ produced }, page) =>
    produced.ofThread(page),
  ),
  listProducedAttachments: storeEntry(requests["runs.producedAttachments"].request, ({ produced }, { runIds }) =>
    produced.forRuns(runIds),
  ),
} satisfies OperationEntries;
