/** Where the window app keeps the scripts, styles and fonts that documents in sandboxed frames load. */
export const FRAME_RUNTIME_PATH = "/frame-runtime/";
