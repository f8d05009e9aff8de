/*
 * Runs the link limit against a mocked clock, so that the ten seconds pass without waiting.
 */
import { expect, test, vi } from "vitest";
import { OutsideLinks } from "./outside-links.ts";

test("no page opens more links than a person does", async () => {
  const now = vi.spyOn(performance, "now").mockReturnValue(0);
  const opened: string[] = [];
  const links = new OutsideLinks(async (url) => void opened.push(url));
  for (let i = 0; i < 10; i++) await links.open(`https://example.com/${i}`);
  await expect(links.open("https://example.com/")).rejects.toThrow("Too many links at once.");
  // Exactly `SPAN_MS` after the oldest link is late enough: 10,000 - 0 < 10,000 is false.
  now.mockReturnValue(10_000);
  await links.open("https://example.com/later");
  expect(opened).toHaveLength(11);
  now.mockRestore();
});
