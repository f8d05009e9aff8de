/*
 * Checks which hosts count as public: IP addresses go by their network, names by their ending or a
 * missing dot, and an empty text is not public.
 */
import { expect, test } from "vitest";
import { isPublicServer } from "./public-address.ts";

test.each([
  ["https://models.example.com/v1", true],
  ["https://8.8.8.8", true],
  ["http://localhost:1234/v1", false],
  ["http://127.0.0.1:8080", false],
  ["http://[::1]:8080", false],
  ["http://192.168.1.20:8000/v1", false],
  ["http://studio.local:1234", false],
  ["http://studio:1234", false],
  ["http://host.docker.internal:1234", false],
  ["", false],
])("%s is a server on the internet: %s", (url, isPublic) => {
  expect(isPublicServer(url)).toBe(isPublic);
});
