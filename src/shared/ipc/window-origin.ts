/** The variable that tells the controller the origin of the window's page, which alone may steer previewed pages. */
export const WINDOW_ORIGIN = "TARN_LOCAL_WINDOW_ORIGIN";
