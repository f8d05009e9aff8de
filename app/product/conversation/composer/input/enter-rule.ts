type EnterPress = Pick<KeyboardEvent, "key" | "shiftKey" | "isComposing" | "keyCode">;

/** The key code with which some input methods report the Enter that ends a composition. */
const IN_COMPOSITION = 229;

/** What Enter does in a prompt: it sends, unless a finger or Shift asks for a new line. Null for every other key. */
export function enterAction(
  { key, shiftKey, isComposing, keyCode }: EnterPress,
  { touchKeyboard = false } = {},
): "newline" | "submit" | null {
  if (key !== "Enter" || isComposing || keyCode === IN_COMPOSITION) return null;
  return shiftKey || touchKeyboard ? "newline" : "submit";
}
