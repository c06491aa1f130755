/// Paths as assistants name them, and whether one lies inside a folder. Only the text is judged here; where
/// links lead is the desktop host's knowledge.

export interface PathParts {
  root: string; // empty for a relative path
  parts: string[]; // below the root
  win: boolean; // backslashes, and capitals don't matter
}

const STORE = 'wj-doc:/'; // the suite's own document folder
export const LONGEST_PATH = 4096;

// oxlint-disable-next-line no-control-regex
const CONTROL = /[\u0000-\u001f]/;

/// Null for what is no usable path: one with ".." leads who knows where.
export function pathParts(path: unknown): PathParts | null {
  if (typeof path !== 'string' || !path || path.length > LONGEST_PATH || CONTROL.test(path)) return null;
  const { root, rest, win } = splitRoot(path) ?? {};
  if (root === undefined || rest === undefined) return null;
  const parts = rest.split(/[\\/]+/).filter((part) => part && part !== '.');
  return parts.includes('..') ? null : { root, parts, win: win === true };
}

function splitRoot(path: string): { root: string; rest: string; win?: boolean } | null {
  if (path.startsWith(STORE)) return { root: STORE, rest: path.slice(STORE.length) };
  if (/^[a-z]:/i.test(path)) {
    // "C:plan.ifc" means the drive's current folder, which nobody here knows
    if (path.length > 2 && !/[\\/]/.test(path[2])) return null;
    return { root: `${path[0].toUpperCase()}:\\`, rest: path.slice(3), win: true };
  }
  if (path.startsWith('\\\\')) return { root: '\\\\', rest: path.slice(2), win: true };
  return path.startsWith('/') ? { root: '/', rest: path.slice(1) } : { root: '', rest: path };
}

export const joinParts = ({ root, parts, win }: PathParts): string => root + parts.join(win ? '\\' : '/');

export function pathInside(path: string, folder: string): boolean {
  const [inner, outer] = [pathParts(path), pathParts(folder)];
  if (!inner?.root || !outer || inner.root.toLowerCase() !== outer.root.toLowerCase()) return false;
  const same = (a: string | undefined, b: string) => (inner.win ? a?.toLowerCase() === b.toLowerCase() : a === b);
  return outer.parts.every((part, at) => same(inner.parts[at], part));
}
