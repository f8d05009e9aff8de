import { usePreferredDark } from "@vueuse/core";
import { computed, inject, type Ref } from "vue";
import { productServicesKey } from "../shell/services/host/product-services.ts";

export type ColourScheme = "light" | "dark";

/** How the window looks, for what draws in colours of its own. */
export function useColourScheme(): Readonly<Ref<ColourScheme>> {
  const services = inject(productServicesKey, null);
  const prefersDark = usePreferredDark();
  return computed(() => services?.appearance.resolved.value ?? (prefersDark.value ? "dark" : "light"));
}
