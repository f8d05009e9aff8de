import { isEnvFile } from "../workspace/global-gitignore.ts";

const NAMES_OF_SECRETS = /^(?:\.git|\.ssh|\.aws|\.gnupg|\.pypirc|\.netrc|id_(?:rsa|dsa|ecdsa|ed25519))$/i;

/** Whether a path of a project is kept out of images, since whoever gets an image can read it. */
export function excludedFromImage(path: string): boolean {
  return path === ".tarn" || path.split("/").some((name) => NAMES_OF_SECRETS.test(name) || isEnvFile(name));
}
