/// Placing a linked file in the plan by two pairs of points: twice a point of the file, then where it belongs.

import { distance, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { HalvynContext } from '../core/state';
import { createPen } from '../plan/tools/pen-ui';
import { apply, invert } from '../ifc/geometry/math';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import type { LinkedModels } from './linked-models';
import type { Operation } from '../write/operation';
import { pairsMatrix } from './model-links';

const TOOL = 'placelink';
const NEAR = 1; // mm
const [linkIcon] = iconNames('link');

export interface LinkPlacer extends DrawExtension {
  start(link: string): void;
}

export function linkPlacer(app: HalvynContext, kit: () => DrawKit, links: LinkedModels): LinkPlacer {
  const { t } = app;
  // Set by start; the link is looked up by it anew when the fourth point is there.
  let placed = ''; // identifier of the link

  // The points come in the order of the clicks: one of the file, its place, another of the file,
  // its place.
  const place = ([a, b, a2, b2]: readonly Point[]) => {
    const { storeyMatrix, S, commit, setTool } = kit();
    const link = links.list().find(({ id }) => id === placed);
    const storey = storeyMatrix(S.level);
    // The link may be gone by now, or its matrix have no inverse; then nothing is placed.
    const back = link && invert(link.m);
    if (!link || !storey || !back) return;
    const height = link.m[14]; // stays
    // A point of the file is clicked where the file stands now, so it goes from the plan to the
    // world and back through the present placement.
    const own = ([x, y]: Point) => {
      const [wx, wy] = apply(storey, x, y, 0);
      return apply(back, wx, wy, height);
    };
    const there = ([x, y]: Point) => {
      const [wx, wy] = apply(storey, x, y, 0);
      return [wx, wy, height] as const;
    };
    // Two points in one spot give no direction to turn by.
    if (distance(a, a2) < NEAR || distance(b, b2) < NEAR) return app.status(t('links.err.points'), true);
    const m = pairsMatrix([[own(a), there(b)], [own(a2), there(b2)]]);
    // If the commit doesn't go through, the tool stays for another try.
    if (commit(kit().ask('placeLink', placed, { mode: 'points', m }) as Operation, { label: link.name, verb: t('links.verb.placed') })) setTool('select');
  };
  const pen = createPen(kit, (p) => {
    const { S, faceChanged } = kit();
    const points = [...S.chain, p];
    // Emptied before placing, so that points turned down leave a fresh start.
    S.chain = points.length < 4 ? points : [];
    if (points.length === 4) place(points);
    faceChanged();
  });

  return {
    tools: [TOOL],
    start(link) {
      // Before setTool, so that the tool begins with its link known.
      placed = link;
      kit().setTool(TOOL);
    },
    // With 0 to 3 points set, hints 1 to 4.
    face: () => ({ label: t('links.place'), icon: linkIcon, hint: t(`links.hint.${kit().S.chain.length + 1}`) }),
    toolChanged: () => pen.rest(),
    move(p, event) {
      if (kit().S.tool !== TOOL) return;
      pen.move(p, event);
      kit().redrawOverlay();
    },
    click: pen.click,
    typed: pen.typed,
    escape: pen.back,
    overlay(overlay) {
      if (kit().S.tool !== TOOL) return;
      const { chain } = kit().S;
      pen.overlay(overlay);
      overlay.points.push(...chain);
      const ends = pen.aim ? [...chain, pen.aim] : chain;
      // A line joins each point of the file to its place, the last one to the pointer. A third
      // point without its fourth has none yet.
      for (const at of [0, 2]) if (ends[at + 1]) overlay.lines.push([...ends[at], ...ends[at + 1]]);
    },
  };
}
