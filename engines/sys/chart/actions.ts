/// What a statechart does on its way: assignments, one after the other.

import { cExpr, evaluate, parseExpression, stored, typeOf, Unreadable } from './expression';
import type { Ast, CContext, ExpressionError, Scope, Vars, VarType } from './expression';

export interface Action {
  name: string;
  op: '=' | '+=' | '-=' | '*=' | '/=';
  ast: Ast;
  type: VarType;
}

export type Actions = { ok: true; list: Action[] } | { ok: false; error: ExpressionError };

/// Reads actions such as "count += 1; open = false". Only variables of `assignable` may change, where it is given.
export function parseActions(src: string, scope: Scope, assignable?: ReadonlySet<string>): Actions {
  const list: Action[] = [];
  for (const piece of src.split(';').map((text) => text.trim()).filter(Boolean)) {
    const [, name, op, rest] = /^([A-Za-z_]\w*)\s*(=|\+=|-=|\*=|\/=)(?!=)\s*([^]+)$/.exec(piece) ?? [];
    if (name === undefined) return { ok: false, error: { code: 'action', vars: { text: piece.slice(0, 40) } } };
    if (!scope.has(name)) return { ok: false, error: { code: 'unknown', vars: { name } } };
    if (assignable && !assignable.has(name)) return { ok: false, error: { code: 'readonly', vars: { name } } };
    try {
      const ast = parseExpression(rest, scope);
      list.push({ name, op: op as Action['op'], ast, type: typeOf(ast, scope) });
    } catch (error) {
      if (!(error instanceof Unreadable)) throw error;
      return { ok: false, error: error.error };
    }
  }
  return { ok: true, list };
}

/// Carries actions out in order; each sees what those before it did.
export function runActions(list: readonly Action[], vars: Vars, scope: Scope): void {
  for (const { name, op, ast, type } of list) {
    const own = scope.get(name) ?? 'int';
    const value = stored(type, evaluate(ast, vars, scope));
    vars[name] = stored(own, op === '=' ? value : combined(op, stored(own, vars[name]), value, own === 'real' || type === 'real'));
  }
}

function combined(op: Exclude<Action['op'], '='>, before: number | boolean, value: number | boolean, real: boolean): number | bigint {
  if (real) {
    const [a, b] = [Number(before), Number(value)];
    return op === '+=' ? a + b : op === '-=' ? a - b : op === '*=' ? a * b : a / b;
  }
  const [a, b] = [BigInt(before), BigInt(value)];
  return op === '+=' ? a + b : op === '-=' ? a - b : op === '*=' ? a * b : b === 0n ? 0n : a / b;
}

/// The same action as a C statement. `target` gives the variable to write to.
export function cAction({ name, op, ast, type }: Action, scope: Scope, cx: CContext, target: (name: string) => string): string {
  const own = scope.get(name) ?? 'int';
  const text = cExpr(ast, scope, cx);
  const value = type === 'int' ? `(int32_t)${text}` : text;
  if (op === '=') return `${target(name)} = ${kept(own, type, value)};`;
  const real = own === 'real' || type === 'real';
  const [l, r] = [cx.v(name), type === 'int' ? `(${real ? 'double' : 'int64_t'})${value}` : value];
  const result = !real && op === '/=' ? `(${r} != 0 ? ${l} / ${r} : 0)` : `(${l} ${op[0]} ${r})`;
  return `${target(name)} = ${kept(own, real ? 'real' : 'int', real ? result : `(int32_t)${result}`)};`;
}

/// A value on its way into a variable.
function kept(own: VarType, type: VarType, text: string): string {
  if (own === 'bool') return type === 'bool' ? text : `${text} != 0`;
  return own === 'int' && type === 'real' ? `whole(${text})` : text;
}
