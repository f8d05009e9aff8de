/** How opening a terminal fails for a caller that no longer wants it. */
export function terminalAbortError(): Error {
  return new DOMException("The terminal was closed before it opened.", "AbortError");
}
