import { sandboxFile } from "../../../sandbox-file.ts";
import { CAPTURE_SETUP_LOG } from "./setup-log.ts";

const part = (name: string) => sandboxFile(`adapters/docker/apps/scripts/${name}.sh`);

const UNITS = part("units");
const PORTS = part("ports");
const ROTATE_LOG = part("rotate-log");
const SETUPS = CAPTURE_SETUP_LOG + part("setups");

// Their arguments stand at the beginning of each file. All values come that way, so that none is ever read as shell text.
export const APP_LAUNCH_SCRIPT = UNITS + ROTATE_LOG + part("launch");
export const APP_SUPERVISOR_SCRIPT = UNITS + PORTS + SETUPS + part("supervisor");
/** Without arguments it tells only of repositories and ports. */
export const APP_STATUS_SCRIPT = UNITS + part("status");
export const APP_STOP_SCRIPT = UNITS + PORTS + part("stop");
export const APP_END_OTHERS_SCRIPT = UNITS + part("end-others");
export const APP_CARRY_SCRIPT = UNITS + part("carry");
export const APP_CLEAR_SETUP_SCRIPT = UNITS + part("clear-setup");
export const APP_LOGS_SCRIPT = UNITS + part("logs");
export const APP_SETUP_TARGET_SCRIPT = UNITS + ROTATE_LOG + SETUPS + part("setup-target");
export const APP_SETUP_TARGET_STOP_SCRIPT = UNITS + part("setup-target-stop");
export const PREPARE_USER_SCRIPT = part("prepare-user");
