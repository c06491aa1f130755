/// Modelica text taken apart.

/// The text without strings, comments and annotations, each replaced by a blank. One pass from left to right, since
/// any of them may hold what looks like the start of another.
export function stripModelica(text: string): string {
  let out = '';
  let at = 0;
  let depth = 0; // of brackets inside an annotation; 0 outside of one
  for (const { 0: piece, index } of text.matchAll(/"(?:\\[^]|[^"\\])*(?:"|$)|\/\*[^]*?(?:\*\/|$)|\/\/[^\n\r]*|\bannotation\s*\(|[()]/g)) {
    const opens = piece === '(' || piece.startsWith('annotation');
    if (!depth && (piece === '(' || piece === ')')) continue;
    if (!depth) out += `${text.slice(at, index)} `;
    if (opens) depth++;
    else if (piece === ')') depth--;
    at = index + piece.length;
  }
  return depth ? out : out + text.slice(at);
}

/// The pieces between commas that stand in no brackets.
export function splitTop(s: string): string[] {
  const pieces: string[] = [];
  let depth = 0;
  let from = 0;
  for (let i = 0; i < s.length; i++) {
    if ('({['.includes(s[i])) depth++;
    else if (')}]'.includes(s[i])) depth--;
    else if (s[i] === ',' && depth === 0) {
      pieces.push(s.slice(from, i));
      from = i + 1;
    }
  }
  const last = s.slice(from);
  return last.trim() ? [...pieces, last] : pieces;
}

/// The last dotted parts of a class name, by which its element type is found: "Basic.Resistor".
export function classKey(name: string, parts = 2): string {
  return name.split('.').slice(-parts).join('.');
}
