/// What a model with families needs beside its panel: rows for picked elements, their grips, their drawings in plans, and
/// their names among the doors and windows.

import type { HalvynContext, Picked, SectionContent } from '../core/state';
import type { DrawKit } from '../plan/draw/kit';
import { wallFamilies } from '../walls/tools/library-openings';
import { familyFor, familyGroups, sizesOf } from './family-store';
import { familyGrips } from './grips';
import { gripsIn3D } from './grips-3d-ui';
import { openingEntry } from './placing-ui';
import { familySection } from './properties-ui';
import './stair-wells';
import { familySymbols } from './symbols-in-plan';

export function joinModel(app: HalvynContext, kit: () => DrawKit, edit: (key: string, size?: string) => void): (picked: Picked) => SectionContent | null {
  app.ST.modelUi!.extend(familyGrips(kit));
  gripsIn3D(app, kit);
  app.ST.modelUi!.extend(familySymbols(kit));
  wallFamilies.list = (kind) => [...familyGroups(kit().writer()).values()].flatMap(({ key, name, fam }) => (fam?.kind === kind && fam.host === 'wall' ? [[key, name] as const] : []));
  wallFamilies.entry = (key) => {
    const w = kit().writer();
    const family = familyFor(w, key);
    return family?.host === 'wall' ? openingEntry(family, sizesOf(w, key)[0]) : null;
  };
  return familySection(app, kit, edit);
}
