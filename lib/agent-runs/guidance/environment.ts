import { CAPTURE_READINESS_STANDARD_LINES } from "#lib/agent-runs/run-sections/environment-setup.ts";
import { text } from "./texts.ts";

/** What of a sandbox is built ahead, and what only the thread's own one has. */
export const SANDBOX_BUILD_LIFECYCLE_GUIDANCE = text("sandbox-builds");
export const LOCAL_ENVIRONMENT_SETUP_GUIDE = text("environment-setup", { builds: SANDBOX_BUILD_LIFECYCLE_GUIDANCE });
export const DERIVED_STATE_GUIDE = text("derived-state");
export const BROWSER_GUIDE = text("browser", { readiness: CAPTURE_READINESS_STANDARD_LINES });
export const DESKTOP_GUIDE = text("desktop");
