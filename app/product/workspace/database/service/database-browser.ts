import { computed, ref, shallowRef } from "vue";
import { isSafeIdentifier } from "#lib/db-browser/identifiers.ts";
import {
  type DbCatalogEntry,
  type DbConnectionSummary,
  type DbRowQuery,
  type DbRowsResult,
  type DbSort,
  type DbTableDescription,
  type DbTableRef,
  dbTableId,
} from "#shared/db-browser/types.ts";
import type { DatabaseOperations } from "./database-browser-service.ts";
import { useLoader } from "./loader.ts";

export type DatabaseBrowser = ReturnType<typeof useDatabaseBrowser>;

/** The first page as the engine gives it. */
const FIRST_PAGE: DbRowQuery = { filters: [], sort: null, page: 0, pageSize: 50 };

/** Where the person was: a connection without the database that was chosen on its server, and a table of it. */
export type DatabasePlace = {
  readonly connection: DbConnectionSummary;
  readonly database: string | null;
  readonly table: DbTableRef;
};

type DatabaseBrowserOptions = {
  threadId: string;
  dbBrowser: Pick<DatabaseOperations, "connections" | "databases" | "catalog" | "describe" | "rows" | "count">;
  /** The person has changes that were not saved. What they belong to stays selected, also when it is not there now. */
  holds?: () => boolean;
  start?: DatabasePlace | null;
};

/** Which connection and which table of a thread are shown, and what was read of them. */
export function useDatabaseBrowser({ threadId, dbBrowser, holds = () => false, start }: DatabaseBrowserOptions) {
  const connections = shallowRef<readonly DbConnectionSummary[]>([]);
  const selected = shallowRef(start?.connection ?? null);
  const chosenDatabase = ref(start?.database ?? null);
  const databases = shallowRef<readonly string[]>([]);
  const entries = shallowRef<readonly DbCatalogEntry[]>([]);
  const table = shallowRef(start?.table ?? null);
  const description = shallowRef<DbTableDescription | null>(null);
  const asked = shallowRef(FIRST_PAGE);
  const rows = shallowRef<DbRowsResult | null>(null);
  const count = ref<number | null>(null);
  /** The service that was asked for from elsewhere, until it is listed. */
  let wanted: string | null = null;

  /** What the person asked for, in an order that lasts. */
  const query = computed((): DbRowQuery => ({ ...asked.value, sort: asked.value.sort ?? defaultOrder() }));
  /** With the database that was chosen on its server. */
  const connection = computed((): DbConnectionSummary | null => {
    const summary = selected.value;
    if (summary?.ref.source !== "service" || chosenDatabase.value === null) return summary;
    return { ...summary, ref: { ...summary.ref, database: chosenDatabase.value } };
  });
  const ofConnection = () => connection.value && { threadId, connection: connection.value.ref };
  const ofTable = () => {
    const place = ofConnection();
    return place && table.value && { ...place, table: table.value };
  };

  const connectionList = useLoader({
    request: () => ({ threadId }),
    send: dbBrowser.connections,
    store: (answer) => takeConnections(answer.connections),
    failed: "Could not list databases.",
  });
  const databaseList = useLoader({
    request: ofConnection,
    send: dbBrowser.databases,
    store(answer) {
      databases.value = answer.databases;
    },
    clear() {
      databases.value = [];
    },
    failed: "Could not read the database catalog.",
  });
  const catalog = useLoader({
    request: ofConnection,
    send: dbBrowser.catalog,
    store(answer) {
      entries.value = answer.entries;
      const id = table.value && dbTableId(table.value);
      if (id !== null && !holds() && !answer.entries.some((entry) => dbTableId(entry) === id)) selectTable(null);
    },
    clear() {
      entries.value = [];
    },
    failed: "Could not read the database catalog.",
  });
  const tableDescription = useLoader({
    request: ofTable,
    send: dbBrowser.describe,
    store(answer) {
      description.value = answer.description;
    },
    clear() {
      description.value = null;
    },
    failed: "Could not describe this table.",
  });
  const page = useLoader({
    request() {
      const place = ofTable();
      return place && { ...place, query: query.value };
    },
    send: dbBrowser.rows,
    store({ result }) {
      if (result.rows.length === 0 && result.page > 0) return void showLastPage(result);
      rows.value = result;
    },
    clear() {
      rows.value = null;
    },
    failed: "Could not read rows.",
  });
  const matches = useLoader({
    request() {
      const place = ofTable();
      const { search, filters } = query.value;
      return place && { ...place, query: { filters, ...(search && { search }) } };
    },
    send: dbBrowser.count,
    store(answer) {
      count.value = answer.count;
    },
    failed: "Could not count rows.",
  });

  /** The rows of this page are gone, mostly by the person's own hand. */
  function showLastPage({ page: gone, pageSize }: DbRowsResult): Promise<void> {
    const last = Math.ceil((count.value ?? Number.POSITIVE_INFINITY) / pageSize) - 1;
    asked.value = { ...asked.value, page: Math.max(0, Math.min(gone - 1, last)) };
    return page.load({ silent: true });
  }

  function takeConnections(listed: readonly DbConnectionSummary[]): void {
    connections.value = listed;
    const before = selected.value;
    const now = listed.find(({ id }) => id === before?.id);
    const asked = listed.find(({ ref }) => ref.source === "service" && ref.name === wanted);
    wanted = null;
    if (asked && asked !== now && !holds()) return openConnection(asked);
    if (now && now.kind === before!.kind) selected.value = now;
    else if (now) openConnection(now);
    else if (!before || !holds()) openConnection(listed.find(({ status }) => status === "ready") ?? listed[0] ?? null);
  }

  /** Forgets what was chosen within the connection before. */
  function openConnection(next: DbConnectionSummary | null, database: string | null = null): void {
    if (next?.id !== selected.value?.id || next?.kind !== selected.value?.kind) databases.value = [];
    selected.value = next;
    chosenDatabase.value = database;
    entries.value = [];
    selectTable(null);
    void catalog.load();
  }

  function selectTable(next: DbTableRef | null): void {
    table.value = next && { schema: next.schema, name: next.name };
    asked.value = FIRST_PAGE;
    description.value = null;
    rows.value = null;
    count.value = null;
    void openTable();
  }

  /**
   * PostgreSQL gives changed rows last where no order is asked for, so that a row would leave the page when it is saved.
   * Only names of the safe form can be written into a statement.
   */
  function defaultOrder(): DbSort | null {
    const identity = selected.value?.kind === "postgres" ? description.value?.identity : undefined;
    const column = identity?.kind === "primary-key" ? identity.columns[0] : undefined;
    return column && isSafeIdentifier(column) ? { column, direction: "asc" } : null;
  }

  async function openTable(options?: { silent?: boolean }): Promise<void> {
    const mine = table.value;
    void matches.load(options);
    const described = tableDescription.load(options);
    // The description tells the order. There is none yet either when the database was asleep.
    if (selected.value?.kind === "postgres" && !description.value) await described;
    if (mine === table.value) await Promise.all([described, page.load(options)]);
  }

  async function reload(options?: { silent?: boolean }): Promise<void> {
    await Promise.all([catalog.load(options), openTable(options)]);
  }

  if (start) {
    void catalog.load();
    void openTable();
  }

  return {
    connections,
    connectionsState: connectionList.state,
    selectedConnectionId: computed(() => selected.value?.id ?? null),
    /** As it is listed. */
    selectedConnection: computed(() => selected.value),
    chosenDatabase: computed(() => chosenDatabase.value),
    connection,
    databases,
    databasesState: databaseList.state,
    entries,
    catalogState: catalog.state,
    table: computed(() => table.value),
    tableId: computed(() => table.value && dbTableId(table.value)),
    description,
    descriptionState: tableDescription.state,
    query,
    rows,
    rowsState: page.state,
    count,

    loadConnections: connectionList.load,
    loadDatabases: databaseList.load,
    loadCatalog: catalog.load,
    loadDescription: tableDescription.load,
    /** Reads again what is shown of the connection. */
    reload,
    /** Lists the connections again; answers once it is known how the selected one stands. */
    reloadConnections: () => connectionList.load({ silent: true }),

    selectConnection(id: string): void {
      const next = connections.value.find((listed) => listed.id === id);
      if (next && id !== selected.value?.id) openConnection(next);
    },
    /** Another database of the same server; null for the one that the project names. */
    selectDatabase: (name: string | null): void => openConnection(selected.value, name),
    selectTable,
    /** Shows the database of a service, as soon as it is listed. */
    async openService(name: string): Promise<void> {
      wanted = name;
      await connectionList.load({ silent: connections.value.length > 0 });
    },
    /** Other rows begin at the first page. */
    changeQuery(change: Partial<DbRowQuery>): void {
      const isOtherRows = "search" in change || "filters" in change;
      asked.value = { ...asked.value, page: 0, ...change };
      void page.load();
      if (isOtherRows) void matches.load();
    },
  };
}
