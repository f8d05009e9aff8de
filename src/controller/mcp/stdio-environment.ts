const USUAL_FOLDERS = ["/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin", "/usr/sbin", "/sbin"];

/** What a local server gets of the person's environment. An application that the desktop started may have a short path. */
export function stdioServerEnvironment({ PATH = "", HOME }: NodeJS.ProcessEnv): Record<string, string> {
  const folders = new Set([...PATH.split(":").filter(Boolean), ...USUAL_FOLDERS]);
  return { PATH: [...folders].join(":"), ...(HOME && { HOME }) };
}
