import { expect, test } from "vitest";
import { packMessage, unpackMessage } from "./wire-values.ts";

const travel = (value: unknown) => {
  const packed = packMessage(value);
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
  expect(travel(value)).toStrictEqual(structuredClone(value));
});

test("bytes of a view travel alone, without the buffer around them", () => {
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
  expect(() => packMessage(value)).toThrow("could not be cloned");
});
