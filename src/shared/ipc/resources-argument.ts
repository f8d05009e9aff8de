export const RESOURCES_ARG = "--resources=";

/** Tells the controller process of an installed build where the build's resources are. */
export function resourcesArgs(resourcesDir: string | null): string[] {
  return resourcesDir ? [RESOURCES_ARG + resourcesDir] : [];
}

/** The resources directory that the controller was started with; none in a development checkout. */
export function resourcesDirFromArgv(args: readonly string[]): string | null {
  const argument = args.find((candidate) => candidate.startsWith(RESOURCES_ARG));
  return argument?.slice(RESOURCES_ARG.length) || null;
}
