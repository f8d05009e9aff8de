/** The host of the window app. It stays the same at every start, so that pages keep their own storage. */
export const APP_HOST = "app.localhost";
export const APP_ORIGIN = `http://${APP_HOST}`;
