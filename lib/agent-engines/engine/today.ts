/** What a model can't know. */
export function today(): string {
  const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
  // Sweden writes dates as year, month and day.
  return `Today is ${new Date().toLocaleDateString("sv")} (${timeZone}).`;
}
