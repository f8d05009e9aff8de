/*
 * Checks which project paths stay out of images. Names must match whole, so `id_rsa.pub` is kept,
 * and `.tarn` is left out only as a bare path.
 */
import { expect, test } from "vitest";
import { excludedFromImage } from "./excluded-from-image.ts";

test("images hold no secrets, no Git data and no scaffolding", () => {
  const settings = [".env", "app/.env.local", "app/.env.d/db"];
  const out = [".git/config", "app/.SSH/key", "deploy/id_ed25519", ".netrc", ...settings, ".tarn"];
  const held = [".gitignore", ".env.example", "src/id_rsa.pub", ".tarn/apps.yml", "src/app.ts"];
  expect([...out, ...held].filter(excludedFromImage)).toEqual(out);
});
