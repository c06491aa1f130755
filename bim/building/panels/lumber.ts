/// The timber sizes that framing panels are made of. Lengths are millimetres.

export interface LumberSize {
  name: string;
  face: number; // how thick a piece is, seen in the panel
  depth: number; // how deep the panel is
}

const metric = (face: number, depths: readonly number[]): LumberSize[] => depths.map((depth) => ({ name: `${face}×${depth}`, face, depth }));
const nominal = (depths: Record<string, number>): LumberSize[] => Object.entries(depths).map(([name, inches]) => ({ name: `2×${name}`, face: 38.1, depth: inches * 25.4 }));

/// By material, the smallest first.
export const LUMBER: Record<string, readonly LumberSize[]> = {
  timber: metric(45, [70, 95, 120, 145, 170, 195, 220, 245]),
  cls: metric(38, [63, 89, 114, 140, 184, 235]),
  lvl: metric(45, [200, 240, 300, 360]),
  nominal: nominal({ 4: 3.5, 6: 5.5, 8: 7.25, 10: 9.25, 12: 11.25 }),
};

export const sizeOf = (material: string, size: string): LumberSize | null => (Object.hasOwn(LUMBER, material) ? (LUMBER[material].find(({ name }) => name === size) ?? null) : null);
