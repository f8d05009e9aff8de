// Messages between main and its pages carry what the desktop shell's own messages carry: dates, bytes and members that
// are undefined arrive as they left. Text that starts with "{", "[" … is plain JSON; text after MARK holds tagged
// values, each an object with the one key TAG; bytes travel beside the text and are never turned into it.

const MARK = "~";
const TAG = "$";
const HEADER_BYTES = 4;

type Tagged =
  | ["undefined"]
  | ["number", string]
  | ["bigint", string]
  | ["date", number | null]
  | ["map", unknown[]]
  | ["set", unknown[]]
  /** The kind of view, and where its bytes stand among those that travel beside the text. */
  | ["bytes", string, number, number]
  /** An object that has the key of tags itself. */
  | ["object", object];

const VIEWS = new Map<string, new (buffer: ArrayBuffer) => ArrayBufferView>(
  Object.entries({
    Uint8Array,
    Uint8ClampedArray,
    Uint16Array,
    Uint32Array,
    Int8Array,
    Int16Array,
    Int32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  }),
);

/** Characters of a whole number. Reading a very long one takes minutes. */
const MAX_BIGINT = 1_000;

/** The message for a WebSocket: text, or binary when it holds bytes. Throws when it holds what cannot be copied. */
export function packMessage(value: unknown): string | Uint8Array<ArrayBuffer> {
  const packer = new Packer();
  const packed = packer.pack(value);
  const json = JSON.stringify(packed);
  if (packed === value) return json;
  if (packer.chunks.length === 0) return MARK + json;

  const text = new TextEncoder().encode(json);
  const message = new Uint8Array(HEADER_BYTES + text.byteLength + packer.byteLength);
  new DataView(message.buffer).setUint32(0, text.byteLength);
  message.set(text, HEADER_BYTES);
  let at = HEADER_BYTES + text.byteLength;
  for (const chunk of packer.chunks) {
    message.set(chunk, at);
    at += chunk.byteLength;
  }
  return message;
}

export function unpackMessage(message: string | ArrayBuffer): unknown {
  if (typeof message !== "string") {
    const end = HEADER_BYTES + new DataView(message).getUint32(0);
    const text = new TextDecoder().decode(new Uint8Array(message, HEADER_BYTES, end - HEADER_BYTES));
    return unpack(JSON.parse(text), new Uint8Array(message, end));
  }
  return message.startsWith(MARK) ? unpack(JSON.parse(message.slice(MARK.length)), null) : JSON.parse(message);
}

/** Gives each value back as it is when JSON carries it, so that plain messages are walked but not copied. */
class Packer {
  readonly chunks: Uint8Array[] = [];
  byteLength = 0;

  pack(value: unknown): unknown {
    switch (typeof value) {
      case "string":
      case "boolean":
        return value;
      case "number":
        return Number.isFinite(value) && !Object.is(value, -0)
          ? value
          : tagged(["number", Object.is(value, -0) ? "-0" : String(value)]);
      case "undefined":
        return tagged(["undefined"]);
      case "bigint":
        return tagged(["bigint", String(value)]);
      case "object":
        return value === null ? null : this.#packObject(value);
      default:
        throw notCloneable(value);
    }
  }

  #packObject(value: object): unknown {
    if (Array.isArray(value)) return this.#packMembers(value);
    const prototype = Object.getPrototypeOf(value);
    if (prototype === Object.prototype || prototype === null) {
      const packed = this.#packMembers(value as Record<string, unknown>);
      return Object.hasOwn(value, TAG) ? tagged(["object", packed]) : packed;
    }
    if (value instanceof Date) return tagged(["date", Number.isNaN(value.getTime()) ? null : value.getTime()]);
    if (value instanceof Map) return tagged(["map", this.#packMembers([...value].flat(1))]);
    if (value instanceof Set) return tagged(["set", this.#packMembers([...value])]);
    if (value instanceof ArrayBuffer) return this.#packBytes("ArrayBuffer", new Uint8Array(value));
    if (ArrayBuffer.isView(value)) {
      const bytes = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength);
      return this.#packBytes(Object.prototype.toString.call(value).slice("[object ".length, -1), bytes);
    }
    // A class's instance travels as its own fields; promises, errors, proxies of the platform and the like do not.
    if (Object.prototype.toString.call(value) === "[object Object]") return this.#packObject({ ...value });
    throw notCloneable(value);
  }

  #packMembers<T extends unknown[] | Record<string, unknown>>(value: T): T {
    let copy: Record<string, unknown> | null = null;
    for (const key of Object.keys(value)) {
      const member = (value as Record<string, unknown>)[key];
      const packed = this.pack(member);
      if (packed === member) continue;
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>;
      copy[key] = packed;
    }
    return (copy ?? value) as T;
  }

  #packBytes(kind: string, bytes: Uint8Array): unknown {
    const start = this.byteLength;
    this.chunks.push(bytes);
    this.byteLength += bytes.byteLength;
    return tagged(["bytes", kind, start, this.byteLength]);
  }
}

function tagged(content: Tagged): { [TAG]: Tagged } {
  return { [TAG]: content };
}

function unpack(node: unknown, bytes: Uint8Array<ArrayBuffer> | null): unknown {
  if (typeof node !== "object" || node === null) return node;
  if (Object.hasOwn(node, TAG)) return unpackTagged((node as { [TAG]: unknown })[TAG], bytes);
  return unpackMembers(node, bytes);
}

function unpackMembers<T extends object>(node: T, bytes: Uint8Array<ArrayBuffer> | null): T {
  const members = node as Record<string, unknown>;
  for (const key of Object.keys(node)) members[key] = unpack(members[key], bytes);
  return node;
}

/** Whoever holds a page's secret may have written it, so nothing of it is taken on trust. */
function unpackTagged(tag: unknown, bytes: Uint8Array<ArrayBuffer> | null): unknown {
  const [kind, content, start, end] = Array.isArray(tag) ? tag : [];
  switch (kind) {
    case "undefined":
      return undefined;
    case "number":
      return Number(content);
    case "bigint":
      if (typeof content === "string" && content.length <= MAX_BIGINT) return BigInt(content);
      break;
    case "date":
      return new Date(typeof content === "number" ? content : Number.NaN);
    case "set":
      if (Array.isArray(content)) return new Set(unpackMembers(content, bytes));
      break;
    case "map":
      if (Array.isArray(content) && content.length % 2 === 0) return mapOf(unpackMembers(content, bytes));
      break;
    case "bytes":
      if (bytes && end <= bytes.byteLength) return viewOf(String(content), bytes.slice(start, end).buffer);
      break;
    case "object":
      if (typeof content === "object" && content !== null) return unpackMembers(content, bytes);
  }
  throw new TypeError("This is no packed message.");
}

/** From keys and values in turn. */
function mapOf(flat: unknown[]): Map<unknown, unknown> {
  const map = new Map<unknown, unknown>();
  for (let at = 0; at < flat.length; at += 2) map.set(flat[at], flat[at + 1]);
  return map;
}

function viewOf(kind: string, buffer: ArrayBuffer): ArrayBuffer | ArrayBufferView {
  const View = VIEWS.get(kind);
  return View ? new View(buffer) : buffer;
}

function notCloneable(value: unknown): DOMException {
  const name = typeof value === "object" ? Object.prototype.toString.call(value) : String(value);
  return new DOMException(`${name.slice(0, 100)} could not be cloned.`, "DataCloneError");
}
