/*
 * Gives each kind of engine and each kind of catalog entry its icon, through two constant tables
 * that are read only by the lookups at the end.
 */
import {
  PhArrowBendDownRight,
  PhBracketsCurly,
  PhDatabase,
  PhEye,
  PhFile,
  PhKey,
  PhListMagnifyingGlass,
  PhTable,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { DbEngineKind, DbTableKind } from "#shared/db-browser/types.ts";

/**
 * A kind added to the union doesn't compile until it has an icon here.
 */
const ENGINES: Record<DbEngineKind, Component> = {
  postgres: PhDatabase,
  sqlite: PhFile,
  mysql: PhDatabase,
  elasticsearch: PhListMagnifyingGlass,
  opensearch: PhListMagnifyingGlass,
  mongodb: PhBracketsCurly,
  redis: PhKey,
};

const ENTRIES: Record<DbTableKind, Component> = {
  table: PhTable,
  view: PhEye,
  materialized_view: PhEye,
  index: PhListMagnifyingGlass,
  alias: PhArrowBendDownRight,
  collection: PhBracketsCurly,
  keyspace: PhKey,
};

export const engineIcon = (kind: DbEngineKind): Component => ENGINES[kind];
export const entryIcon = (kind: DbTableKind): Component => ENTRIES[kind];
