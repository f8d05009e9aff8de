import { useEventListener } from "@vueuse/core";
import { editsText, keepsItsKeys } from "../../shell/base/key-targets.ts";
import type { FileBrowserCommands } from "../files/file-browser-commands.ts";

type FileShortcutsOptions = {
  /** The page on which the keys are meant. */
  isActive: () => boolean;
  /** Opens the files view and gives its commands; null when it does not come up. */
  openFiles: () => Promise<FileBrowserCommands | null>;
};

/** Command or Control with P finds a file, with Shift and F a text in all files. No other handler gets these keys. */
export function useWorkspaceFileShortcuts({ isActive, openFiles }: FileShortcutsOptions): void {
  useEventListener(
    window,
    "keydown",
    async (event) => {
      if (!isActive() || event.repeat || event.altKey || !(event.metaKey || event.ctrlKey)) return;
      // In a shell Control+P fetches the command before.
      if ((!event.metaKey && keepsItsKeys(event.target)) || editsText(event)) return;
      const key = event.key.toLowerCase();
      const wanted =
        key === "p" && !event.shiftKey ? "focusSearch" : key === "f" && event.shiftKey ? "openTextSearch" : null;
      if (!wanted) return;
      event.preventDefault();
      event.stopPropagation();
      (await openFiles())?.[wanted]();
    },
    { capture: true },
  );
}
