/// Where the Python interpreter stands. Its files find each other by their names, so the build keeps them
/// (`vite.config.ts`).

import interpreter from 'pyodide/pyodide.asm.wasm?url';
import glue from 'pyodide/pyodide.asm.mjs?url';
import lock from 'pyodide/pyodide-lock.json?url';
import loader from 'pyodide/pyodide.mjs?url';
import library from 'pyodide/python_stdlib.zip?url';

const files = [loader, interpreter, glue, lock, library];

export const pythonFolder = (): string => new URL('.', new URL(files[0], import.meta.url)).href;
