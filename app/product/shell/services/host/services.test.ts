/*
 * Calls the injecting functions in an app that provides nothing: two throw a telling error, while
 * the composer's gives null.
 */
import { expect, test } from "vitest";
import { createApp } from "vue";
import { useComposerServices } from "./composer-services.ts";
import { useConversationServices } from "./conversation-services.ts";
import { useProductServices } from "./product-services.ts";

test("a component that stands where a service is missing learns what is wrong", () => {
  const app = createApp({});
  // An app context lets inject run without mounting a component.
  const within = <Found>(use: () => Found) => app.runWithContext(use);
  expect(() => within(useProductServices)).toThrow("Product services are not installed");
  expect(() => within(useConversationServices)).toThrow("No open conversation");
  // Much is drawn inside of composers and outside.
  expect(within(useComposerServices)).toBeNull();
});
