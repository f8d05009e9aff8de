/** In the place of a folder's identity, until the person says where that of a restored project is. */
export const AWAITS_FOLDER = "restore-reconnect-required";
