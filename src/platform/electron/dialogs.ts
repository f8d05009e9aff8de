/*
 * Shows the system's dialogs for choosing a folder and for asking a question, each attached to a
 * window where there is one.
 */
import { BrowserWindow, dialog, type MessageBoxOptions, type OpenDialogOptions } from "electron";
import type { Platform } from "../types.ts";
import { ShellWindow } from "./windows.ts";

export const chooseFolder: Platform["chooseFolder"] = async (asked) => {
  const { window, title, message, button, create, archive } = asked;
  const options: OpenDialogOptions = {
    title,
    // A Mac shows no title there.
    message: message ?? title,
    ...(button && { buttonLabel: button }),
    ...(archive && { filters: [{ name: "Zip archives", extensions: ["zip"] }] }),
    properties: [
      "openDirectory",
      ...(create ? ["createDirectory" as const] : []),
      ...(archive ? ["openFile" as const] : []),
    ],
  };
  // Any window that is not a ShellWindow, or none at all, gives a dialog that stands alone.
  const { filePaths } = await (window instanceof ShellWindow
    ? dialog.showOpenDialog(window.native, options)
    : dialog.showOpenDialog(options));
  // A cancelled dialog has no paths, which becomes null.
  return filePaths[0] ?? null;
};

/**
 * The two ids and the answer are positions in the list of buttons. Both names are changed on the
 * way, as "default" cannot name a variable.
 */
export const showMessage: Platform["message"] = async ({ default: defaultId, cancel: cancelId, ...message }) => {
  const options: MessageBoxOptions = { ...message, defaultId, cancelId };
  // On a Mac a message without a window holds up this whole process until it is answered.
  const isShown = (one: BrowserWindow) => one.isVisible() && !one.isMinimized() && one.getOpacity() > 0;
  // The focused window comes first, then the first that a person can see; a sheet on a hidden one
  // could not be answered.
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows().find(isShown);
  const { response } = await (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
  return response;
};
