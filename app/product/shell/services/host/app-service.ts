import { useProductServices } from "./product-services.ts";

/** The service behind a capability of the whole application, or nothing where this host has none. */
export function useAppService<Id extends string>(id: Id) {
  const capability = useProductServices().capabilities.use(id, { kind: "app" });
  return capability.supported ? capability.service : undefined;
}
