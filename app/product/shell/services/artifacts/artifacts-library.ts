/*
 * Lists artifacts and stamps each with the viewer as its creator. The viewer is read once per
 * service and kept, but a failed read is forgotten, so a later list tries again.
 */
import type { LocalArtifactLibraryItem } from "#ipc/artifacts.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

type Creator = { id: string; name: string; email: string | null; avatarUrl: string | null };

/** `creator` is null while it is not known whose installation this is. */
export type ArtifactLibraryItem = LocalArtifactLibraryItem & { creator: Creator | null };

const scopes = [{ value: "mine", label: "My artifacts", emptyTitle: "You have not created an artifact yet" }] as const;
type ArtifactScope = (typeof scopes)[number]["value"];

/** Lists what agents published on this device. */
export function createArtifactsLibraryService(bridge: WindowBridge) {
  // Holds the promise rather than its result, so lists that overlap share one request.
  let viewer: Promise<Creator | null> | null = null;

  async function readViewer(): Promise<Creator | null> {
    try {
      const { installationId, viewerName } = await callOperation(bridge, "app.bootstrap");
      return { id: installationId, name: viewerName, email: null, avatarUrl: null };
    } catch {
      viewer = null; // the next list asks again
      return null;
    }
  }

  return {
    scopes,
    async list(_scope: ArtifactScope, options?: { signal?: AbortSignal | undefined }): Promise<ArtifactLibraryItem[]> {
      viewer ??= readViewer();
      // Both run side by side. The viewer's promise turns a failure into null, so only a failing
      // artifact list rejects here.
      const [items, creator] = await Promise.all([callOperation(bridge, "artifacts.list", {}, options), viewer]);
      return items.map((item) => ({ ...item, creator }));
    },
  };
}
