/// Looks through C code for what makes it hard to trust on a controller: tangled or endless functions, jumps, memory
/// from the heap, functions that call themselves, and types whose size depends on the machine.

import { msg } from '../messages';
import { problem, type Problem, type Severity } from '../problem';

const DECISIONS = new Set(['if', 'for', 'while', 'case', '&&', '||', '?']);
const MACHINE_SIZED = new Set(['char', 'short', 'int', 'long', 'unsigned', 'signed']);
const HEAP = new Set(['malloc', 'calloc', 'realloc', 'free', 'alloca']);

export interface CFunction {
  name: string;
  line: number;
  lines: number;
  complexity: number; // ways through it: its decisions, and one
}

export interface CodeLimits {
  complexity?: number;
  lines?: number;
}

export interface CodeCheck {
  functions: CFunction[];
  problems: Problem[];
}

export function checkC(text: string, { complexity = 15, lines = 100 }: CodeLimits = {}): CodeCheck {
  const tokens = tokensOf(text);
  const functions: CFunction[] = [];
  const problems: Problem[] = [];
  const report = (code: string, severity: Severity, name: string, line: number, facts: { found?: unknown; req?: unknown } = {}) => {
    const text = msg(`blockdiagram.m.code.${code}`, { name, line, ...facts });
    problems.push(problem(`code.${code}`, severity, text, [{ kind: 'function', id: name }], { ...facts, from: line }));
  };

  for (let at = 0; at < tokens.length; at++) {
    const body = bodyAt(tokens, at);
    if (body < 0) continue;
    const name = tokens[at].word;
    const end = closing(tokens, body);
    const inner = tokens.slice(body, end + 1);
    const { line } = tokens[at];
    const found: CFunction = { name, line, lines: tokens[end].line - line + 1, complexity: 1 + inner.filter(({ word }) => DECISIONS.has(word)).length };
    functions.push(found);
    if (found.complexity > complexity) report('complexity', 'warning', name, line, { found: found.complexity, req: complexity });
    if (found.lines > lines) report('lines', 'warning', name, line, { found: found.lines, req: lines });
    const said = new Set<string>(); // each fault once for a function
    const once = (code: string, severity: Severity, where: number, facts = {}) => {
      if (!said.has(code)) report(code, severity, name, where, facts);
      said.add(code);
    };
    inner.forEach(({ word, line: where }, i) => {
      const called = inner[i + 1]?.word === '(';
      if (word === 'goto') once('goto', 'error', where);
      else if (called && HEAP.has(word)) once('heap', 'error', where, { found: word });
      else if (called && word === name) once('recursion', 'error', where);
      else if (MACHINE_SIZED.has(word)) once('type', 'info', where, { found: word });
    });
    at = end;
  }
  return { functions, problems };
}

interface Token {
  word: string;
  line: number;
}

/// Words and signs without comments, texts and preprocessor lines.
function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  let [line, from] = [1, 0];
  const pattern = /\/\*[^]*?(?:\*\/|$)|\/\/[^\n]*|"(?:\\[^]|[^"\\\n])*"?|'(?:\\[^]|[^'\\\n])*'?|^[ \t]*#(?:\\\r?\n|[^\n])*|[A-Za-z_]\w*|\.?\d[\w.]*|&&|\|\||[^\s]/gm;
  for (const { 0: word, index } of text.matchAll(pattern)) {
    for (; from < index; from++) if (text[from] === '\n') line++;
    if (!/^(\/[*/]|["'#]|[ \t]+#)/.test(word)) tokens.push({ word, line });
  }
  return tokens;
}

/// Where the body begins of a function that has its name at this place; −1 when it is none.
function bodyAt(tokens: readonly Token[], at: number): number {
  if (!/^[A-Za-z_]/.test(tokens[at].word) || tokens[at + 1]?.word !== '(' || !/^[A-Za-z_*]/.test(tokens[at - 1]?.word ?? '')) return -1;
  const after = closing(tokens, at + 1) + 1;
  return tokens[after]?.word === '{' ? after : -1;
}

/// The place of the bracket that closes the one here, or the last token.
function closing(tokens: readonly Token[], open: number): number {
  let depth = 0;
  for (let at = open; at < tokens.length; at++) {
    if ('({['.includes(tokens[at].word)) depth++;
    else if (')}]'.includes(tokens[at].word) && --depth === 0) return at;
  }
  return tokens.length - 1;
}
