import { toast } from "#kit/toast.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";
import { offerUndo } from "./undo-stack.ts";
import UndoToast from "./undo-toast.vue";

const LIFETIME = 8_000;

type UndoToastOptions = {
  description?: string | undefined;
  /** What a further toast says once it has been taken back. */
  undone?: string | undefined;
};

/** Tells what was done, and lets the person take it back for as long as the toast stands. */
export function showUndoToast(
  title: string,
  undo: () => Promise<unknown>,
  { description, undone }: UndoToastOptions = {},
): void {
  const withdraw = offerUndo(run);
  const id = toast.custom(UndoToast, {
    duration: LIFETIME,
    componentProps: { title, description, onUndo: run },
    onDismiss: withdraw,
    onAutoClose: withdraw,
  });

  async function run(): Promise<void> {
    if (!withdraw()) return;
    toast.dismiss(id);
    try {
      await undo();
      if (undone) toast.success(undone);
    } catch (error) {
      toast.error("Could not undo", { description: failureMessage(error, "") });
    }
  }
}
