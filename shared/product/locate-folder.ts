/** Stands in each message about a folder that its project has lost, so that a window can lead there. */
export const LOCATE_FOLDER = "Locate folder in Settings → Projects";
