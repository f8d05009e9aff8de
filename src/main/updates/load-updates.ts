import type { Log } from "#lib/log.ts";
import type { Platform } from "#platform/types.ts";
import { Updates, type UpdatesOptions } from "./updates.ts";

type LoadOptions = Omit<UpdatesOptions, "updater"> & {
  platform: Pick<Platform, "loadUpdater">;
  env: NodeJS.ProcessEnv;
  log: Log;
};

/** The updates of an installed build. Any other has none. */
export async function loadUpdates({ platform, env, ...options }: LoadOptions): Promise<Updates | null> {
  if (!platform.loadUpdater) return null;
  try {
    const updater = await platform.loadUpdater(feedOf(env));
    return new Updates({ ...options, updater });
  } catch (error) {
    options.log("The updater could not load; Tarnwick will not check for updates.", error);
    return null;
  }
}

/** The feed that takes the place of the build's own, if one is named. */
function feedOf(env: NodeJS.ProcessEnv): string | undefined {
  const url = URL.parse((env["TARN_LOCAL_UPDATE_FEED_URL"] ?? "").trim());
  return url && /^https?:$/.test(url.protocol) ? url.href : undefined;
}
