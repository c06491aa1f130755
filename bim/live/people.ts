/// How people look: a colour of their own, the same in every window, and their initials.

const COLOURS = 8; // --person-1 and so on, in tokens.css

export const personVariable = (c: number): string => `--person-${((c - 1 + COLOURS) % COLOURS) + 1}`;
export const personColour = (c: number): string => `var(${personVariable(c)})`;

export function initials(name: string): string {
  const words = name.split(/[\s.-]+/).filter(Boolean);
  return [words[0], words.length > 1 ? words.at(-1)! : ''].map((word) => [...(word ?? '')][0] ?? '').join('').toUpperCase() || '?';
}
