/// The materials of an exported stage: one for each display colour.

import type { SurfaceParameters, UsdBuilder } from '../../../formats/usd/builder';
import type { Rgba } from '../../ifc/meshes';

/// Gives the path of a colour's material, which is made the first time it is asked for.
export function colorLooks(builder: UsdBuilder): (color: Rgba) => string {
  const known = new Map<string, string>();
  return ([r, g, b, a = 1]) => {
    const clear = a < 0.999;
    const key = `${hexOf([r, g, b])}${clear ? `_${Math.round(a * 100)}` : ''}`;
    let path = known.get(key);
    if (!path) {
      const surface: SurfaceParameters = { base_color: [linear(r), linear(g), linear(b)], specular_roughness: 0.6 };
      if (clear) Object.assign(surface, { geometry_opacity: Math.max(0, a), geometry_thin_walled: true });
      known.set(key, (path = builder.material(`Color_${key.slice(1)}`, surface, key)));
    }
    return path;
  };
}

/// "#rrggbb" of components from 0 to 1.
export const hexOf = (color: readonly number[]): string =>
  `#${color.slice(0, 3).map((part) => Math.round(Math.min(1, Math.max(0, part)) * 255).toString(16).padStart(2, '0')).join('')}`;

/// The transfer function of sRGB, undone.
const linear = (part: number) => (part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4);
