import { z } from "zod";

/**
 * What the apps files of new projects get for their `${NAME}` placeholders. These values open nothing but a sandbox's
 * own database and sessions; whoever wants others sets them.
 */
const defaults = {
  BETTER_AUTH_SECRET: "harbor-workpad-lab-cipher-7e1f04c9b2d85a63",
  POSTGRES_USER: "app",
  POSTGRES_PASSWORD: "app-development",
  POSTGRES_DB: "app",
};

/** They go into YAML, a shell command and an address, and mean the same in each. */
const value = z.string().regex(/^[A-Za-z0-9_][A-Za-z0-9_-]{0,199}$/);

export const developmentValues = z.strictObject({
  BETTER_AUTH_SECRET: value.default(defaults.BETTER_AUTH_SECRET),
  POSTGRES_USER: value.default(defaults.POSTGRES_USER),
  POSTGRES_PASSWORD: value.default(defaults.POSTGRES_PASSWORD),
  POSTGRES_DB: value.default(defaults.POSTGRES_DB),
});
export type DevelopmentValues = z.output<typeof developmentValues>;

/** Fills in the placeholders that have a value here; any other `${…}` is the file's own. */
export function fillIn(text: string, values: DevelopmentValues): string {
  return text.replace(/\$\{([A-Z_]+)\}/g, (placeholder, name) =>
    Object.hasOwn(values, name) ? values[name as keyof DevelopmentValues] : placeholder,
  );
}
