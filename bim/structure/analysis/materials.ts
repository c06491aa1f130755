/// What members are made of, told by the names of their materials. Values as the design codes give them.

import type { FrameMaterial } from '../../../engines/structure';

export const FRAME_MATERIALS = {
  steel: { id: 'steel', E: 210_000, G: 81_000, nu: 0.3, rho: 7850 }, // EN 1993-1-1, 3.2.6
  concrete: { id: 'concrete', E: 33_000, G: 13_750, nu: 0.2, rho: 2500 }, // C30/37, EN 1992-1-1, table 3.1
  timber: { id: 'timber', E: 11_000, G: 690, nu: 0.3, rho: 420 }, // C24, EN 338
  glulam: { id: 'glulam', E: 11_500, G: 650, nu: 0.3, rho: 420 }, // GL24h, EN 14080
  aluminium: { id: 'aluminium', E: 70_000, G: 27_000, nu: 0.3, rho: 2700 }, // EN 1999-1-1, 3.2.5
} as const satisfies Record<string, FrameMaterial>;

export type MaterialKind = keyof typeof FRAME_MATERIALS;

const WORDS: readonly (readonly [MaterialKind, RegExp])[] = [
  ['glulam', /\bGL ?\d\d|glulam|glued.?lam|brettschicht|lamell[eé].?coll|limtr/i],
  ['aluminium', /alumin/i],
  ['steel', /steel|stahl|staal|acier|acero|acciaio|aço|stål|teräs|ocel|stal\b|\bS ?(235|275|355|420|460)\b|\bA(36|500|572|992)\b|metal|\b(1\/2)?(IPE|HE[ABM]?|UPN|UPE|HSS|[SRC]HS|UB|UC|PFC) ?\d/i],
  ['timber', /timber|wood|holz|hout|bois|madera|legno|madeira|trä\b|\btre\b|puu\b|dřevo|drewn|lumber|spruce|pine|\boak\b|\b[CD](14|16|18|24|27|30|35|40)\b(?!\/)|\bLVL\b/i],
  ['concrete', /concrete|beton|béton|hormig|calcestruzzo|betão|betong|betoni|\bC\d\d\/\d\d/i],
];

/// The first name that says something counts; a section of the steel tables is steel whatever its colour is called, and
/// thin walls without a name are.
export function materialOf(names: readonly string[], { table, thin }: { table: boolean; thin: boolean }): MaterialKind {
  if (table) return 'steel';
  for (const name of names) for (const [kind, words] of WORDS) if (words.test(name)) return kind;
  return thin ? 'steel' : 'concrete';
}
