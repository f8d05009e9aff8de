import { provide } from "vue";
import { useProductServices } from "../../../shell/services/host/product-services.ts";
import { artifactOpenerKey, useArtifactOpener } from "../../../transcript/artifacts/artifact-opener.ts";
import { elementLocatorKey } from "../../../transcript/comments/element-locator.ts";
import type { ThreadWorkspace } from "../../thread-workspace.ts";
import { useLocatedElement } from "../located-element.ts";

/** Lets all that belongs to a thread's page open the pages of agents in its preview. */
export function provideArtifacts({ threadId, openSurface }: ThreadWorkspace): void {
  const preview = useProductServices().capabilities.use("workspace.preview", { kind: "thread", threadId });
  if (!preview.supported) return;
  const openPreview = async () => openSurface("preview");
  provide(elementLocatorKey, useLocatedElement);
  provide(artifactOpenerKey, useArtifactOpener({ threadId, service: preview.service, openPreview }));
}
