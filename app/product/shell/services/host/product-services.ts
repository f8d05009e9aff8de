import { type App, type InjectionKey, inject } from "vue";
import type { ProductServices } from "./local-services.ts";

export type { ProductServices };

/** A thread's pane gives its subtree the same services with a navigation of its own. */
export const productServicesKey: InjectionKey<ProductServices> = Symbol("tarn.product-services");

export function installProductServices(app: App, services: ProductServices): void {
  app.provide(productServicesKey, services);
}

export function useProductServices(): ProductServices {
  const services = inject(productServicesKey, null);
  if (!services) {
    throw new Error("Product services are not installed: the host must call installProductServices() at app setup.");
  }
  return services;
}
