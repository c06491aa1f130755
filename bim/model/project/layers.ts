/// The layers that wall and other types are made of, from the exterior face inwards.

import type { ModelWriter } from '../../write/writer';

export const VENTILATION = ['unspecified', 'ventilated', 'unventilated'] as const;
export type Ventilation = (typeof VENTILATION)[number];

export interface Layer {
  kind: 'material' | 'cavity';
  materialId?: string; // a project material; older layers only have `mat`
  mat: string; // the material's name, shown where the library doesn't have it
  t: number; // mm, 0 for a membrane
  function: string;
  core: boolean;
  ventilation: Ventilation; // of a cavity
}

/// A valid layer from whatever was stored. Fields of other features pass through.
export function normalizeLayer<T extends object>(layer: T): Omit<T, keyof Layer> & Layer {
  const given = layer as Partial<Record<keyof Layer, unknown>>;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const [materialId, mat] = [text(given.materialId), text(given.mat)];
  const kind = given.kind === 'cavity' || (!materialId && !mat) ? 'cavity' : 'material';
  const { materialId: _, ...others } = given;
  return {
    ...(others as Omit<T, keyof Layer>),
    ...(kind === 'material' && materialId && { materialId }),
    kind,
    mat: kind === 'cavity' ? '' : mat,
    t: Math.max(0, Number(given.t) || 0),
    function: text(given.function) || 'finish',
    core: given.core === true,
    ventilation: VENTILATION.find((each) => each === given.ventilation) ?? 'unspecified',
  };
}

/// The layers of wall types in the older form, which names materials instead of their ids.
export function legacyLayers(w: ModelWriter): Layer[] {
  return w.index.ofType('IFCWALLTYPE').flatMap((type) =>
    w.defs(type).flatMap(({ def }) => {
      if (w.psetName(def) !== 'Orvane_WallType') return [];
      try {
        const recipe = JSON.parse(String(w.propsOf(def).Recipe?.value ?? '')) as { version?: unknown; layers?: unknown } | null;
        const old = recipe?.version === undefined || recipe.version === 1;
        return old && Array.isArray(recipe?.layers) ? recipe.layers.filter((layer) => typeof layer === 'object' && layer !== null).map(normalizeLayer) : [];
      } catch {
        return []; // a recipe that doesn't read names nothing
      }
    }),
  );
}
