/** Whom units run as where that is not their container's own user. */
export type AppUser = { uid: number; gid: number; home: string; name: string };

/** The flags of a Docker command that runs something as this user. */
export function runningAs({ uid, gid, home, name }: AppUser): string[] {
  const env = { HOME: home, USER: name, LOGNAME: name, npm_config_store_dir: `${home}/.local/share/pnpm/store` };
  return ["--user", `${uid}:${gid}`, ...Object.entries(env).flatMap(([key, value]) => ["-e", `${key}=${value}`])];
}
