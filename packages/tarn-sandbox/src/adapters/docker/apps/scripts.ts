import { sandboxFile } from "../../../sandbox-file.ts";

const part = (name: string) => sandboxFile(`adapters/docker/apps/scripts/${name}.sh`);

/** Tells how the units named by its arguments stand, and always what the container listens on. */
export const APP_STATUS_SCRIPT = part("members") + part("status");
