/*
 * Sends values through packMessage and unpackMessage and expects what structuredClone would give,
 * then hands unpackMessage malformed messages that must throw. Those are written out by hand, with
 * mark, tag and length header, so a change of the wire format has to be made here too.
 */
import { expect, test } from "vitest";
import { packMessage, unpackMessage } from "./wire-values.ts";

const travel = (value: unknown) => {
  const packed = packMessage(value);
  // A packed Uint8Array fills its buffer from end to end, so the bare buffer is the whole message.
  return unpackMessage(typeof packed === "string" ? packed : packed.buffer);
};

test.each([
  ["plain data", { text: "~é\u2028", list: [1, -0.5, true, null, []], nested: { a: {} } }],
  ["nothing", undefined],
  ["members that are undefined", { a: undefined, list: [undefined, 1] }],
  ["dates", [new Date(0), new Date(Number.NaN)]],
  ["numbers that JSON lacks", [Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY, -0, 12n ** 30n]],
  ["maps and sets", new Map<unknown, unknown>([[{ a: 1 }, new Set([new Date(1)])]])],
  ["bytes of several kinds", { a: new Uint8Array([1, 2, 3]), b: new Float64Array([0.5]), c: new Uint8Array(0).buffer }],
  ["keys that the encoding uses itself", { $: ["date", 5], in: { $: undefined, x: new Date(2) } }],
  ["a member named __proto__", JSON.parse('{"__proto__": {"x": 1}, "list": [{"__proto__": null}]}')],
])("%s arrive as they left", (_name, value) => {
  // toStrictEqual tells a member that is undefined from one that is missing; toEqual would let
  // that pass.
  expect(travel(value)).toStrictEqual(structuredClone(value));
});

/**
 * Length header, text, then eight zero bytes. The text must be ASCII, as its length is counted in
 * characters: an end of 9 is one too far, and 7 bytes make no Float64Array.
 */
const bytesOf = (text: string) => {
  const message = new Uint8Array(4 + text.length + 8);
  new DataView(message.buffer).setUint32(0, text.length);
  message.set(new TextEncoder().encode(text), 4);
  return message.buffer;
};

test.each([
  ["a map of billions", '~{"$":["map",{"length":4000000000}]}'],
  ["a map that lacks a value", '~{"$":["map",[1]]}'],
  ["a set that is none", '~{"$":["set",{"length":4000000000}]}'],
  ["a number of a million digits", `~{"$":["bigint","${"9".repeat(1_000_000)}"]}`],
  ["bytes in a text", '~{"$":["bytes","Uint8Array",0,1]}'],
  ["bytes beyond the end", bytesOf('{"$":["bytes","Uint8Array",0,9]}')],
  ["bytes of an odd length", bytesOf('{"$":["bytes","Float64Array",0,7]}')],
  ["an unknown tag", '~{"$":["constructor",1]}'],
  ["a tag that is no list", '~{"$":null}'],
  ["an object that is none", '~{"$":["object",null]}'],
  ["thousands of levels", `~${"[".repeat(100_000)}${"]".repeat(100_000)}`],
  ["a length beyond the end", new Uint8Array([255, 255, 255, 255, 1]).buffer],
  ["nothing at all", new ArrayBuffer(0)],
])("%s is refused", (_name, message) => {
  // No message is named, because some cases fail in unpackTagged and others in DataView or the
  // typed arrays.
  expect(() => unpackMessage(message)).toThrow();
});

test("a kind of bytes by the name of a prototype's member is plain bytes", () => {
  // VIEWS is a Map, so "constructor" finds nothing there and viewOf returns the buffer itself.
  expect(unpackMessage(bytesOf('{"$":["bytes","constructor",0,8]}'))).toBeInstanceOf(ArrayBuffer);
});

test("bytes of a view travel alone, without the buffer around them", () => {
  // The subarray starts at offset 2 of larger memory; only its 3 bytes may arrive.
  const arrived = travel(Buffer.from("..abc..").subarray(2, 5));
  expect(arrived).toStrictEqual(new Uint8Array([97, 98, 99]));
  expect((arrived as Uint8Array).buffer.byteLength).toBe(3);
});

test("plain data is one JSON text", () => {
  expect(packMessage({ a: [1] })).toBe('{"a":[1]}');
});

test.each([
  ["a function", { run() {} }],
  ["a symbol", Symbol("x")],
  ["a promise", [Promise.resolve()]],
])("%s is refused", (_name, value) => {
  // The function and the symbol are met as members or alone in pack, the promise in #packObject.
  expect(() => packMessage(value)).toThrow("could not be cloned");
});
