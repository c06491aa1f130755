/// The triangles of an evaluated family, made as the model's own are: what a preview shows is what will be built.

import { boundsOf, evaluateFamily, type EvalContext, type Evaluation, type FamilyRecipe, type Values } from '../../engines/family';
import { IfcAPI } from '../ifc/api';
import { apply } from '../ifc/geometry/math';
import { Geometry } from '../ifc/geometry/products';
import { Styles } from '../ifc/geometry/style';
import { ModelWriter } from '../write/writer';
import { bodyItems } from './family-body';
import type { PictureMesh } from '../library/solid-picture';

const SCRATCH = new TextEncoder().encode(
  `ISO-10303-21;
HEADER;
FILE_DESCRIPTION((''),'2;1');
FILE_NAME('','',(''),(''),'','','');
FILE_SCHEMA(('IFC4'));
ENDSEC;
DATA;
#1=IFCPROJECT('0',$,$,$,$,$,$,(#2),#4);
#2=IFCGEOMETRICREPRESENTATIONCONTEXT($,'Model',3,1.E-05,#3,$);
#3=IFCAXIS2PLACEMENT3D(#6,$,$);
#4=IFCUNITASSIGNMENT((#5));
#5=IFCSIUNIT(*,.LENGTHUNIT.,.MILLI.,.METRE.);
#6=IFCCARTESIANPOINT((0.,0.,0.));
ENDSEC;
END-ISO-10303-21;
`,
);

let engine: IfcAPI | null = null;

/// Loads what cuts solids out of each other, without which differences show whole.
export const readyToCut = async (): Promise<void> => void (engine = await new IfcAPI().Init());

export function familyMeshes(ev: Pick<Evaluation, 'solids' | 'roots'>): PictureMesh[] {
  const api = (engine ??= new IfcAPI());
  const mid = api.OpenModel(SCRATCH);
  try {
    const w = new ModelWriter(null, api, mid);
    const { items } = w.run(() => bodyItems(w, ev));
    const geometry = new Geometry(api.file(mid));
    return items.flatMap((item) =>
      geometry.item(item).flatMap(({ mesh, geomId, matrix, color }): PictureMesh[] => {
        const own = mesh ?? (geomId === undefined ? undefined : geometry.mesh(geomId));
        if (!own) return [];
        const pos = new Float64Array(own.pos.length);
        for (let i = 0; i < pos.length; i += 3) pos.set(apply(matrix, own.pos[i], own.pos[i + 1], own.pos[i + 2]), i);
        const { x, y, z, w: alpha } = color ?? Styles.DEFAULT;
        return [{ pos, idx: own.idx, rgb: [x, y, z], alpha, solid: true }];
      }),
    );
  } finally {
    api.CloseModel(mid);
  }
}

/// A family at a size as lists show it: doors and windows from a little left, everything else from its front.
export function familyPicture(family: FamilyRecipe, values: Values, ctx: EvalContext = {}): { meshes: PictureMesh[]; box: readonly number[]; from: { yaw: number; pitch: number } } | null {
  const ev = evaluateFamily(family, values, ctx);
  const box = boundsOf(ev);
  return ev.ok && box ? { meshes: familyMeshes(ev), box, from: family.host === 'wall' ? { yaw: -25, pitch: 24 } : { yaw: 150, pitch: 24 } } : null;
}
