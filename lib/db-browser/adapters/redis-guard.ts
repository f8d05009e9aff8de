import type { DbCell } from "#shared/db-browser/types.ts";
import type { RedisWrite } from "./redis-changes.ts";
import { redisQuote } from "./redis-quote.ts";
import type { RedisType } from "./redis-rows.ts";

/** What the server answers in place of the commands' answers. */
export const REDIS_VALUE_DIFFERS = "0";

/** All commands are read before the first is done, since a list that is too long for the engine ends the script. */
const SCRIPT = `
local function same(a, b)
  if type(a) ~= 'table' or type(b) ~= 'table' then return a == b end
  for name, value in pairs(a) do if not same(value, b[name]) then return false end end
  for name in pairs(b) do if a[name] == nil then return false end end
  return true
end
local key, kind, before, held = KEYS[1], ARGV[1], cjson.decode(ARGV[2])[1], {}
if kind == 'string' then
  held = redis.call('GET', key)
  if type(before) == 'table' then
    local isJson, document = pcall(cjson.decode, held)
    held = isJson and document
  end
elseif kind == 'list' then
  held = redis.call('LRANGE', key, 0, -1)
elseif kind == 'set' then
  for _, item in ipairs(redis.call('SMEMBERS', key)) do held[item] = true end
else
  local isHash = kind == 'hash'
  local pairs = isHash and redis.call('HGETALL', key) or redis.call('ZRANGE', key, 0, -1, 'WITHSCORES')
  for at = 1, #pairs, 2 do held[pairs[at]] = isHash and pairs[at + 1] or tonumber(pairs[at + 1]) end
  if not isHash then for item, score in next, before do before[item] = tonumber(score) end end
end
if not same(held, before) then return ${REDIS_VALUE_DIFFERS} end
local at, commands, answers = 3, {}, {}
while at <= #ARGV do
  local last = at + tonumber(ARGV[at])
  commands[#commands + 1] = {unpack(ARGV, at + 1, last)}
  at = last + 1
end
for place, command in ipairs(commands) do answers[place] = redis.call(unpack(command)) end
return answers`;

/** One command that does all of these if the key still has the value that was shown, and nothing otherwise. */
export function redisWriteIfSame(
  key: string,
  type: RedisType,
  before: DbCell,
  commands: readonly RedisWrite[],
): string {
  const counted = commands.flatMap((command) => [String(command.length), ...command]);
  const shown = JSON.stringify([comparable(type, before)]);
  return ["EVAL", redisQuote(SCRIPT), "1", redisQuote(key), type, redisQuote(shown), ...counted].join(" ");
}

/** Only a list has an order of its own. */
function comparable(type: RedisType, value: DbCell): DbCell {
  if (!Array.isArray(value)) return value;
  if (type === "set") return Object.fromEntries(value.map((item) => [String(item), true]));
  return type === "zset" ? Object.fromEntries(value as [string, DbCell][]) : value;
}
