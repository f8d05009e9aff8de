/** What an error says, or the given text when it says nothing. */
export function failureMessage(error: unknown, otherwise: string): string {
  return (error instanceof Error && error.message) || otherwise;
}
