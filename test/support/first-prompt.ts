import type { Page } from "playwright-core";
import type { Application } from "./application.ts";

/** Opens a folder and sends a prompt in the first window of a new installation, as a new user does. */
export async function sendFirstPrompt(application: Application, folder: string, text: string): Promise<Page> {
  const page = await application.firstPage();
  await page.getByRole("button", { name: /^Continue/ }).click();
  const choosing = application.desktop({ do: "answer", with: folder });
  await page.getByRole("button", { name: "Open a folder" }).click();
  await choosing;
  await page.getByRole("button", { name: "Open folder" }).click();
  const prompt = page.getByRole("textbox", { name: "Prompt" });
  await prompt.fill(text);
  await prompt.press("Enter");
  return page;
}
