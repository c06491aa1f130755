/// Runs one Lua script against the tools. Each run has an engine of its own, so none finds what another left behind. The
/// script is a coroutine that rests while a tool works.

import { LuaFactory } from 'wasmoon';

export interface ScriptTool {
  name: string;
  args: string[];
  help: string;
}

export interface LuaRun {
  source: string;
  tools: readonly ScriptTool[];
  inputs?: Readonly<Record<string, unknown>>; // what the person answered, as `wj.inputs`
  call(tool: string, args: unknown): Promise<unknown>;
  print(text: string): void;
  wasm?: string; // address of the engine
  budget?: number; // steps
}

export const DEFAULT_BUDGET = 5_000_000;
export const LUA_INSTR_PER_LINE = 200;
const MEMORY = 512 * 1024 * 1024; // bytes
const OVER = 'This script is stopped: it ran for {n} steps. Does a loop never end?';

const factories = new Map<string, LuaFactory>();

export async function runLua({ source, tools, inputs = {}, call, print, wasm = '', budget = DEFAULT_BUDGET }: LuaRun): Promise<void> {
  let factory = factories.get(wasm);
  if (!factory) factories.set(wasm, (factory = new LuaFactory(wasm || undefined)));
  const lua = await factory.createEngine({ enableProxy: false, traceAllocations: true }).catch((error: unknown) => {
    factories.delete(wasm); // the next run asks for it again
    throw error;
  });
  try {
    lua.global.setMemoryMax(MEMORY);
    const aliases = new Map(tools.map(({ name, args }) => [name, args]));
    lua.global.set('__print', (text: unknown) => print(String(text)));
    lua.global.set('__call', async (tool: string, args: unknown) => carry(await call(tool, byName(aliases.get(tool) ?? [], args))));
    lua.global.set('__tools', tools.map(({ name, help }) => ({ name, help })));
    lua.global.set('__inputs', inputs);
    await lua.doString(PRELUDE.replace('BUDGET', String(budget * LUA_INSTR_PER_LINE)).replace('OVER', JSON.stringify(OVER.replace('{n}', budget.toLocaleString('en')))));
    lua.global.set('__source', source);
    await lua.doString('return __run()');
  } catch (error) {
    throw new Error(wordsOf(error), { cause: error });
  } finally {
    lua.global.close();
  }
}

/// Without the machine's own marks, and with the line as people count it.
const wordsOf = (error: unknown): string => (error instanceof Error ? error.message : String(error)).replace(/^(?:Error: )+/, '').replace(/\[string "script"\]:(\d+):/g, 'line $1:').split('\nstack traceback')[0].trim();

const MARK = { __wjnull: true };

/// A result as a Lua table can hold it: nothing for a null in a record, a mark for one in a list.
export function carry(value: unknown, depth = 0): unknown {
  if (value === null || value === undefined) return undefined;
  if (typeof value !== 'object' || depth > 60) return value;
  if (Array.isArray(value)) return value.map((each) => carry(each, depth + 1) ?? MARK);
  return Object.fromEntries(Object.entries(value).flatMap(([key, each]) => (carry(each, depth + 1) === undefined ? [] : [[key, carry(each, depth + 1)]])));
}

/// Arguments whose names are words of Python may come with their underscore: `class_`.
function byName(names: readonly string[], given: unknown): unknown {
  if (typeof given !== 'object' || given === null || Array.isArray(given)) return given;
  const args = { ...(given as Record<string, unknown>) };
  for (const name of names) {
    const other = `${name}_`;
    if (!(other in args) || name in args || names.includes(other)) continue;
    args[name] = args[other];
    delete args[other];
  }
  return args;
}

const PRELUDE = `
local call, out, tools = __call, __print, __tools
local sethook, load, tostring, select, concat, error = debug.sethook, load, tostring, select, table.concat, error
__call, __print, __tools = nil, nil, nil
wj = { inputs = __inputs, null = setmetatable({}, { __tostring = function() return "null" end }) }
__inputs = nil
local function clean(value)
  if type(value) ~= "table" then return value end
  if value.__wjnull then return wj.null end
  for key, each in pairs(value) do value[key] = clean(each) end
  return value
end
local help = {}
for _, tool in ipairs(tools) do
  wj[tool.name] = function(args) return clean(call(tool.name, args or {}):await()) end
  help[wj[tool.name]] = tool.help
end
function wj.help(tool) print(help[tool] or "wj.help(wj.walls_add) says what a tool does.") end
function print(...)
  local words = {}
  for i = 1, select("#", ...) do words[i] = tostring((select(i, ...))) end
  out(concat(words, "\\t"))
end
debug, io, os.exit, os.execute, os.remove, os.rename, os.tmpname, package, require, dofile, loadfile = nil
function __run()
  local script, fault = load(__source, "=[string \\"script\\"]", "t")
  if not script then error(fault, 0) end
  local over = false
  sethook(function() over = true; error(OVER, 0) end, "", BUDGET)
  __run, __source = nil, nil
  script()
  sethook()
  if over then error(OVER, 0) end
end
`;
