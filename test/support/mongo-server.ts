/*
 * Answers a MongoDB client over a local TCP socket from collections held in memory. Incoming bytes
 * are cut into whole messages, each message is read into one command object, and the command's
 * first key decides how it is answered. The reply goes back in the framing the request came in.
 * Stored documents keep the types of their values, while queries and sorting work on plain copies
 * of them. Reads and writes share the same collections, which a test can inspect beside the list
 * of write commands.
 */
import { createRequire } from "node:module";
import type { AddressInfo, Socket } from "node:net";
import { createServer } from "node:net";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { mongoShellFolder } from "./machine.ts";

/** A value as the engine stores it: a number, for instance, is one of four kinds. */
// biome-ignore lint/suspicious/noExplicitAny: the library that reads them is installed beside the shell, without its types.
type Stored = any;
type Document = Record<string, Stored>;

/**
 * A command that is not listed counts as a write, even one without a case of its own in answerTo.
 */
const READS = [
  "aggregate",
  "atlasVersion",
  "buildInfo",
  "count",
  "endSessions",
  "find",
  "getLog",
  "getParameter",
  "hello",
  "ismaster",
  "listCollections",
  "listIndexes",
  "ping",
];
const OP_MSG = 2013;
const OP_REPLY = 1;

/**
 * Speaks MongoDB's protocol for the running test, since its server can't be installed here: it keeps documents with the
 * types of their values, and finds them with a library for its queries. It proves what the shell sends, not the engine.
 */
export async function startMongoServer(given: Record<string, { view?: boolean; documents: unknown[] }>) {
  const require = createRequire(join(mongoShellFolder, "package.json"));
  const { EJSON, deserialize, serialize } = require("bson");
  const { Query, aggregate } = require("mingo");
  // Unpromoted, an Int32, Long or Double stays a wrapper object, so its kind survives storage.
  // Regular expressions become native ones.
  const typed = { promoteValues: false, bsonRegExp: false };
  const read = (bytes: Buffer): Document => deserialize(bytes, typed);
  const collections = Object.fromEntries(
    Object.entries(given).map(([name, { view = false, documents }]) => {
      const stored: Document[] = documents.map((document) =>
        read(serialize(EJSON.deserialize(document, { relaxed: false }))),
      );
      return [name, { view, documents: stored }];
    }),
  );
  const writes: string[] = [];

  // Tests comparable copies but returns the stored objects themselves, in a new array: sorting it
  // leaves the collection's order alone, and deletes and updates find each object by identity.
  const matching = (name: string, filter: Document = {}) => {
    const query = new Query(comparable(filter));
    return (collections[name]?.documents ?? []).filter((document) => query.test(comparable(document)));
  };

  function answerTo(command: Document): Document {
    const [name, target] = Object.entries(command)[0]!;
    const documents = collections[target]?.documents ?? [];
    // Cursor id zero says that nothing is left to fetch, so the first batch has to hold the whole
    // result.
    const cursor = (firstBatch: unknown[]) => ({
      cursor: { id: EJSON.deserialize({ $numberLong: "0" }, { relaxed: false }), ns: `shop.${target}`, firstBatch },
    });
    // The closing quote matters: $mergeObjects computes a value and must not pass for a stage that
    // stores.
    const stores = JSON.stringify(command["pipeline"] ?? []).match(/"\$(out|merge)"/);
    if (!READS.includes(name) || stores) writes.push(name);
    switch (name) {
      case "listCollections": {
        const infos = Object.entries(collections).map(([name, { view }]) => ({
          name,
          type: view ? "view" : "collection",
        }));
        return cursor(infos.filter((info) => new Query(comparable(command["filter"] ?? {})).test(info)));
      }
      case "listIndexes":
        return cursor([{ v: 2, key: { _id: 1 }, name: "_id_" }]);
      case "find": {
        const [[field, direction] = ["_id", 1]] = Object.entries(command["sort"] ?? {});
        const found = matching(target, command["filter"]).sort((a, b) => {
          const [x, y] = [comparable(a)[field], comparable(b)[field]];
          return (x < y ? -1 : x > y ? 1 : 0) * Number(direction);
        });
        const skip = Number(command["skip"] ?? 0);
        // A limit of 0 or none means everything, and a negative one counts by its size: skip 2
        // with limit -3 takes indexes 2 to 4.
        return cursor(found.slice(skip, skip + (Math.abs(Number(command["limit"] ?? 0)) || found.length)));
      }
      case "aggregate":
        return cursor(stores ? [] : aggregate(documents.map(comparable), comparable(command["pipeline"])));
      case "count":
        return { n: documents.length };
      case "insert":
        documents.push(...command["documents"]);
        return { n: command["documents"].length };
      case "delete": {
        const [{ limit, q }] = command["deletes"];
        // Limit 0 means every match. Number unwraps it first, since a wrapped zero is an object
        // and would count as true.
        const gone = matching(target, q).slice(0, Number(limit) || undefined);
        for (const document of gone) documents.splice(documents.indexOf(document), 1);
        return { n: gone.length };
      }
      case "update": {
        const [{ multi, q, u }] = command["updates"];
        const found = matching(target, q).slice(0, multi ? undefined : 1);
        for (const document of found) {
          for (const [path, value] of Object.entries(u.$set ?? {})) setAt(document, path.split("."), value);
          for (const path of Object.keys(u.$unset ?? {})) setAt(document, path.split("."), undefined);
          // Without these operators, u is a replacement: it takes the old document's place in the
          // array and keeps its _id unless u brings one.
          if (!u.$set && !u.$unset) documents[documents.indexOf(document)] = { _id: document["_id"], ...u };
        }
        return { n: found.length, nModified: found.length };
      }
      default:
        // Handshakes end here, as does any command without a case: a drop is noted as a write and
        // acknowledged, but changes nothing.
        return { isWritablePrimary: true, ismaster: true, maxWireVersion: 25, minWireVersion: 0, version: "8.0.0" };
    }
  }

  const server = createServer((socket) => {
    socket.on("error", () => {});
    onMessages(socket, (id, code, message) => {
      const isQuery = code !== OP_MSG;
      // After the header, an old query holds 4 bytes of flags, a name ending in zero and two
      // 4-byte numbers. With admin.$cmd as the name, the zero is at 14 and the document starts at
      // 23.
      const command = isQuery
        ? read(message.subarray(message.indexOf(0, 4) + 9))
        : readSections(message.subarray(4), read);
      const reply = serialize({ ...answerTo(command), ok: 1 });
      // Both replies start with a 16-byte header. An old one adds 20 bytes of fields; the newer
      // adds 4 of flags and a zero byte that marks a command body.
      const start = Buffer.alloc(isQuery ? 36 : 21);
      start.writeInt32LE(start.length + reply.length, 0);
      start.writeInt32LE(id, 8);
      start.writeInt32LE(isQuery ? OP_REPLY : OP_MSG, 12);
      if (isQuery) start.writeInt32LE(1, 32);
      socket.write(Buffer.concat([start, reply]));
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return {
    url: `mongodb://127.0.0.1:${(server.address() as AddressInfo).port}/shop`,
    /** The commands that changed anything, or would have. */
    writes,
    /** The documents of a collection with the type of every value. */
    documents: (name: string): unknown => EJSON.serialize(collections[name]?.documents ?? [], { relaxed: false }),
  };
}

/**
 * A chunk may end inside a message or hold several. A message starts with its full length, header
 * included, so 50 bytes arriving as 10 and 40 are answered once, after the second chunk.
 */
function onMessages(socket: Socket, answer: (id: number, code: number, message: Buffer) => void): void {
  let received = Buffer.alloc(0);
  socket.on("data", (chunk: Buffer) => {
    received = Buffer.concat([received, chunk]);
    while (received.length >= 16 && received.length >= received.readInt32LE(0)) {
      const message = received.subarray(0, received.readInt32LE(0));
      received = received.subarray(message.length);
      answer(message.readInt32LE(4), message.readInt32LE(12), message.subarray(16));
    }
  });
}

/** The command itself, and beside it lists of documents for it. */
function readSections(bytes: Buffer, read: (bytes: Buffer) => Document): Document {
  let command: Document = {};
  const lists: Document = {};
  for (let at = 0; at < bytes.length; ) {
    const isList = bytes[at] === 1;
    const section = bytes.subarray(at + 1, at + 1 + bytes.readInt32LE(at + 1));
    at += 1 + section.length;
    if (!isList) {
      command = read(section);
      continue;
    }
    // For a list named documents, the name fills bytes 4 to 12, its zero is at 13, and the first
    // document starts at 14.
    const nameEnd = section.indexOf(0, 4);
    const documents: Document[] = [];
    for (let from = nameEnd + 1; from < section.length; from += section.readInt32LE(from)) {
      documents.push(read(section.subarray(from, from + section.readInt32LE(from))));
    }
    lists[section.toString("utf8", 4, nameEnd)] = documents;
  }
  // The command is spread first because answerTo takes the first key for the command's name.
  return { ...command, ...lists };
}

function setAt(document: Document, [name, ...rest]: string[], value: Stored): void {
  if (rest.length > 0) {
    document[name!] ??= {};
    setAt(document[name!], rest, value);
  } else if (value === undefined) delete document[name!];
  else document[name!] = value;
}

/** Values as the query library compares them. A decimal is no other number, and an id no text. */
function comparable(value: Stored): Stored {
  if (Array.isArray(value)) return value.map(comparable);
  const type = value?._bsontype;
  if (type === "Int32" || type === "Double") return value.valueOf();
  // Beyond the safe integers a Long becomes text, because 9007199254740993 as a number would round
  // to its neighbour and equal it.
  if (type === "Long") return Number.isSafeInteger(Number(value)) ? Number(value) : `Long ${value}`;
  if (type) return `${type} ${type === "Binary" ? `${value.sub_type} ${value.toString("base64")}` : value}`;
  // Dates, patterns, text and null pass unchanged; rebuilt from its entries, a Date would come out
  // as an empty object.
  if (Object.prototype.toString.call(value) !== "[object Object]") return value;
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, comparable(field)]));
}
