/// Runs one Python script against the tools. An interpreter serves one run, since a script may change what the next one
/// would import. While a tool works, the interpreter is suspended, which takes a browser that can do that.

import type { ScriptTool } from './lua';

/// What is used of the interpreter's module.
interface Pyodide {
  setStdout(to: { batched(text: string): void }): void;
  setStderr(to: { batched(text: string): void }): void;
  globals: { get(name: string): (() => PyDict) & { destroy(): void } };
  runPythonAsync(source: string, options: { globals: PyDict; filename: string }): Promise<unknown>;
  runPython(source: string, options: { globals: PyDict }): unknown;
}
interface PyDict {
  set(name: string, value: unknown): void;
  destroy(): void;
}

export interface PythonRun {
  source: string;
  tools: readonly ScriptTool[];
  inputs?: Readonly<Record<string, unknown>>; // what the person answered, as `wj.inputs`
  call(tool: string, args: unknown): Promise<unknown>;
  print(text: string): void;
  base: string; // address of the folder with the interpreter
  /// The line at which the run rests, and what gives the next one once it may go on.
  hold?: number;
  held?(line: number): Promise<number>;
}

let loading: Promise<Pyodide> | null = null;

/// Makes the interpreter ready, from the folder at an address.
export function loadPython(base: string): Promise<Pyodide> {
  loading ??= (import(/* @vite-ignore */ `${base}pyodide.mjs`) as Promise<{ loadPyodide(options: { indexURL: string }): Promise<Pyodide> }>).then(({ loadPyodide }) => loadPyodide({ indexURL: base }));
  return loading.catch((error: unknown) => {
    loading = null; // the next one asks again
    throw error;
  });
}

export async function runPython({ source, tools, inputs = {}, call, print, base, hold = 0, held }: PythonRun): Promise<void> {
  const python = await loadPython(base);
  python.setStdout({ batched: print });
  python.setStderr({ batched: print });
  const setUp = python.globals.get('dict')();
  const own = python.globals.get('dict')();
  try {
    setUp.set('call', async (tool: string, args: string) => JSON.stringify((await call(tool, JSON.parse(args))) ?? null));
    setUp.set('tools', JSON.stringify(tools));
    setUp.set('inputs', JSON.stringify(inputs));
    python.runPython(MODULE, { globals: setUp });
    own.set('__name__', '__main__');
    if (held) {
      setUp.set('source', source);
      setUp.set('hold', hold);
      setUp.set('held', held);
      python.runPython(STEPPING, { globals: setUp });
    }
    await python.runPythonAsync(source, { globals: own, filename: 'script.py' });
  } catch (error) {
    throw new Error(wordsOf(error), { cause: error });
  } finally {
    if (held) python.runPython('import sys\nsys.settrace(None)', { globals: setUp });
    own.destroy();
    setUp.destroy();
  }
}

/// The last line of the trace, with the line of the script that it began in.
function wordsOf(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  const line = [...text.matchAll(/File "script\.py", line (\d+)/g)].at(-1)?.[1];
  const last = text.trim().split('\n').at(-1)!.replace(/^(?:pyodide\.ffi\.JsException: )?(?:Error: )?/, '');
  return line ? `line ${line}: ${last}` : last;
}

/// `import orvane as wj`, with a function for each tool.
const MODULE = `
import json, keyword, sys, types
from pyodide.ffi import run_sync
module = types.ModuleType("orvane")
def add(tool):
    spelt = {name + "_": name for name in tool["args"] if keyword.iskeyword(name)}
    def run(**args):
        return json.loads(run_sync(call(tool["name"], json.dumps({spelt.get(name, name): value for name, value in args.items()}))))
    run.__name__ = tool["name"]
    run.__doc__ = tool["help"]
    setattr(module, tool["name"], run)
for each in json.loads(tools):
    add(each)
module.inputs = json.loads(inputs)
sys.modules["orvane"] = module
`;

/// Rests before the first line with code from the asked one on.
const STEPPING = `
def lines_of(code):
    found = {line for _, _, line in code.co_lines() if line}
    for each in code.co_consts:
        if isinstance(each, types.CodeType):
            found |= lines_of(each)
    return found
try:
    coded = sorted(lines_of(compile(source, "script.py", "exec")))
except SyntaxError:
    coded = []
def next_coded(line):
    return next((each for each in coded if each >= line), 0)
target = next_coded(hold)
def trace(frame, event, arg):
    global target
    if frame.f_code.co_filename != "script.py":
        return None
    if event == "line" and frame.f_lineno == target:
        target = next_coded(run_sync(held(target)))
    return trace
sys.settrace(trace)
`;
