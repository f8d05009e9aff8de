import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vitest/config";
import { PATIENCE_MS, TEST_MS } from "./test/support/patience.ts";

const application = "test/e2e/**/*.test.ts";
const elsewhere = ["**/node_modules", "dist"];

export default defineConfig({
  plugins: [vue()],
  test: {
    reporters: ["./test/support/reporter.ts"],
    testTimeout: TEST_MS,
    hookTimeout: TEST_MS,
    expect: { poll: { timeout: PATIENCE_MS } },
    // Otherwise every project of a test would have images built.
    env: { TARN_LOCAL_PROJECT_IMAGES: "0" },
    globalSetup: ["./test/support/own-temporary-folder.ts"],
    setupFiles: ["./test/support/patient-waits.ts"],
    // Whole applications with real agents side by side: one of them may starve where all others pass.
    retry: process.env["CI"] ? 2 : 0,
    maxWorkers: process.env["CI"] ? 6 : 4,
    projects: [
      { extends: true, test: { name: "parts", include: ["**/*.test.ts"], exclude: [...elsewhere, application] } },
      {
        extends: true,
        test: {
          name: "application",
          include: [application],
          exclude: elsewhere,
          globalSetup: ["./test/support/build-application.ts"],
        },
      },
    ],
  },
});
