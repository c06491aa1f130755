/// A luminaire's light by direction, in the C-γ system: γ from its axis, C round it. Whatever symmetry a file declares is
/// unfolded, so that the planes always go once round.

export interface Photo {
  format: string;
  name: string;
  lumens: number; // 0 when the file says none
  watts: number;
  vAngles: number[]; // γ, from 0 up
  hAngles: number[]; // C, 0 to 360
  cd: number[][]; // candela of the whole luminaire, a row for each plane
  sym: 'axial' | 'quadrant' | 'half' | 'none';
  width: number; // of the luminous opening, mm
  length: number;
  height: number;
  maxCd: number;
  keywords: Record<string, string>;
  type: 'C';
  ra: number;
}

/// Where a value lies in a rising list: its neighbours and how far it is from the first to the second.
function bracket(list: readonly number[], value: number): [low: number, high: number, part: number] {
  const next = list.findIndex((each) => each >= value);
  if (next < 0) return [list.length - 1, list.length - 1, 0];
  if (next === 0) return [0, 0, 0];
  return [next - 1, next, (value - list[next - 1]) / (list[next] - list[next - 1])];
}

/// The intensity towards an angle, in candela.
export function candela({ vAngles, hAngles, cd }: Photo, gamma: number, c: number): number {
  const turn = ((c % 360) + 360) % 360;
  const down = Math.min(180, Math.max(0, gamma));
  const last = vAngles[vAngles.length - 1];
  if (down > last + 1e-9 && last < 179.99) return 0;
  const [c0, c1, byC] = bracket(hAngles, turn);
  const [v0, v1, byV] = bracket(vAngles, down);
  const along = (row: readonly number[]) => row[v0] + (row[v1] - row[v0]) * byV;
  return along(cd[c0]) + (along(cd[c1]) - along(cd[c0])) * byC;
}

/// A luminaire that shines like a sheet of white paper: its intensity falls with the cosine.
export function evenPhoto(lumens: number, watts = 0): Photo {
  const vAngles = Array.from({ length: 19 }, (_, i) => i * 5);
  // the flux of such a light is π times its intensity straight ahead
  const row = vAngles.map((angle) => (lumens / Math.PI) * Math.max(0, Math.cos((angle * Math.PI) / 180)));
  return { format: 'generic', name: '', lumens, watts, vAngles, hAngles: [0, 360], cd: [row, row], sym: 'axial', width: 0, length: 0, height: 0, maxCd: row[0], keywords: {}, type: 'C', ra: 0 };
}
