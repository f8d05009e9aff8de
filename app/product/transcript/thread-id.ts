import { inject } from "vue";
import { productServicesKey } from "../shell/services/host/product-services.ts";

/** The thread whose page shows this transcript, or null where it is shown elsewhere. */
export function useThreadId(): string | null {
  const destination = inject(productServicesKey, null)?.navigation.location.value.destination;
  return destination?.kind === "thread" ? destination.threadId : null;
}
