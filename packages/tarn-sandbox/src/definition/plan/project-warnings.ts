import type { ServiceConfig } from "../apps-config.ts";
import { appsYamlWarnings } from "./apps-yaml-warnings.ts";
import type { DeclaredRepo } from "./declared-repo.ts";
import { repoKey } from "./workspace-places.ts";

/** What listens in a sandbox, all of whose apps and services share one network. */
export type Listener = { kind: "App" | "Service"; name: string; dir: string | null; ports: (number | null)[] };

/**
 * Tells what the repositories of a project lack, each by itself and together, although their apps files are valid.
 * `services` are all that can be waited for.
 */
export function projectWarnings(
  declared: readonly DeclaredRepo[],
  { listeners, services }: { listeners: readonly Listener[]; services: ReadonlySet<string> },
): string[] {
  const project = declared.map(({ config }) => config);
  const told = (dir: string | null, warnings: string[]) =>
    dir === null ? warnings : warnings.map((warning) => `${dir}: ${warning}`);
  return [
    ...declared.flatMap(({ dir, config }) => told(dir, appsYamlWarnings(config, project))),
    ...declared.flatMap(({ dir, config }) =>
      config.apps.flatMap(({ name, needs = [] }) =>
        told(
          dir,
          needs
            .filter((service) => !services.has(service))
            .map((service) => `apps.${name}.needs names "${service}", which no repository declares as a service.`),
        ),
      ),
    ),
    ...portConflicts(listeners).flatMap(({ dir, message }) => told(dir, [message])),
    ...differentServices(declared).flatMap(({ dir, message }) => told(dir, [message])),
  ];
}

function portConflicts(listeners: readonly Listener[]): { dir: string | null; message: string }[] {
  const users = new Map<number, Listener>();
  return listeners.flatMap((listener) =>
    [...new Set(listener.ports)].flatMap((port) => {
      if (port === null) return [];
      const user = users.get(port);
      if (!user) {
        users.set(port, listener);
        return [];
      }
      const { kind, name, dir } = listener;
      const both =
        user.kind === kind
          ? `${kind}s "${user.name}" and "${name}"`
          : `${user.kind} "${user.name}" and ${kind.toLowerCase()} "${name}"`;
      return { dir, message: `${both} both use port ${port}.` };
    }),
  );
}

/** Only one service of a name runs, which may not be what the others' apps expect. */
function differentServices(declared: readonly DeclaredRepo[]): { dir: string | null; message: string }[] {
  const first = new Map<string, { dir: string | null; service: ServiceConfig }>();
  return declared.flatMap(({ dir, config }) =>
    config.services.flatMap((service) => {
      const own = first.get(service.name);
      if (!own) first.set(service.name, { dir, service });
      if (!own || JSON.stringify(own.service) === JSON.stringify(service)) return [];
      return {
        dir,
        message: `The service "${service.name}" is declared differently in ${repoKey(own.dir)}, and only that one runs. Give one of them another name and port.`,
      };
    }),
  );
}
