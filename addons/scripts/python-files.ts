/// Where the Python interpreter stands. Its files find each other by their names, so the build keeps them
/// (`vite.config.ts`).

import interpreter from 'pyodide/pyodide.asm.wasm?url';
import glue from 'pyodide/pyodide.asm.mjs?url';
import lock from 'pyodide/pyodide-lock.json?url';
import loader from 'pyodide/pyodide.mjs?url';
import library from 'pyodide/python_stdlib.zip?url';

export const pythonFiles = (): string[] => [loader, interpreter, glue, lock, library].map((file) => new URL(file, import.meta.url).href);

export const pythonFolder = (): string => new URL('.', pythonFiles()[0]).href;
