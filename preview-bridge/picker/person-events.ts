/** Hears what the person does before the page does, and nothing of what an agent or a script does there meanwhile. */
export function onPerson<Type extends keyof WindowEventMap>(
  type: Type,
  signal: AbortSignal,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const hear = (event: WindowEventMap[Type]) => {
    if (event.isTrusted) listener(event);
  };
  window.addEventListener(type, hear, { capture: true, passive: false, signal });
}

/** Keeps the event from the page. */
export function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
