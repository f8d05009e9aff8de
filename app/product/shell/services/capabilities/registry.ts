import { type Ref, shallowReadonly, shallowRef } from "vue";
import { type Availability, READY } from "../../base/status/availability.ts";

/** What the caller of a capability looks at. */
export type CapabilityScope = { kind: "app" } | { kind: "thread"; threadId: string };

export type CapabilityEntry<Service = unknown> = {
  service: Service;
  /** Absent for a capability that is always ready. */
  availability?: (scope: CapabilityScope) => Readonly<Ref<Availability>>;
};

export type Capability<Service> =
  { supported: true; service: Service; availability: Readonly<Ref<Availability>> } | { supported: false };

type Table = Record<string, CapabilityEntry | undefined>;
type ServiceOf<Entries extends Table, Id extends string> = Id extends keyof Entries
  ? NonNullable<Entries[Id]>["service"]
  : never;

const alwaysReady = shallowReadonly(shallowRef(READY));

/** Tells components which features this host has. A feature that is not in the table is not drawn. */
export function createCapabilityRegistry<Entries extends Table>(table: Entries) {
  return {
    use<Id extends string>(id: Id, scope: CapabilityScope): Capability<ServiceOf<Entries, Id>> {
      const entry = Object.hasOwn(table, id) ? table[id] : undefined;
      if (!entry) return { supported: false };
      const service = entry.service as ServiceOf<Entries, Id>;
      return { supported: true, service, availability: entry.availability?.(scope) ?? alwaysReady };
    },
    supported: (): string[] => Object.keys(table).filter((id) => table[id]),
  };
}
