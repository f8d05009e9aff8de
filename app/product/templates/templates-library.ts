import { inject } from "vue";
import type { LocalTemplate } from "#ipc/templates.ts";
import { callOperation } from "../shell/base/call-operation.ts";
import { controllerConnectionKey } from "../shell/base/connection/controller-connection.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";

export type TemplatesLibrary = {
  list(): Promise<readonly LocalTemplate[]>;
  /** Makes a project of the template; null when the person gave up. */
  use(template: LocalTemplate): Promise<{ open(): unknown } | null>;
};

/** The prebuilt products with which a project can begin. */
export function useTemplatesLibrary(): TemplatesLibrary {
  const { bridge } = inject(controllerConnectionKey)!;
  const { navigation, threads } = useProductServices();
  return {
    list: () => callOperation(bridge, "templates.list"),
    async use({ id }) {
      const made = await callOperation(bridge, "templates.use", { templateId: id });
      if (!made) return null;
      void threads.projects.refresh();
      return { open: () => navigation.navigate({ kind: "thread", threadId: made.threadId }) };
    },
  };
}
