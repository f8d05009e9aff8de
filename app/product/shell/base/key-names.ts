/** Whether the person has a Mac, and with it Command and Option. */
export const onMac = /^Mac/.test(navigator.platform);

const modifiers = { command: ["⌘", "Ctrl+"], option: ["⌥", "Alt+"] } as const;

/** A shortcut as the person's own keyboard names it. */
export function keyName(modifier: keyof typeof modifiers, key: string, mac = onMac): string {
  return modifiers[modifier][mac ? 0 : 1] + key.toUpperCase();
}
