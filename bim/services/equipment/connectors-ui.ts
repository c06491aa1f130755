/// The free connections of the storey shown, where runs can begin and end.

import type { Point } from '../../../base/plane';
import { t } from '../../../shell/texts/i18n';
import type { DrawKit } from '../../plan/draw/kit';
import { reading } from '../../plan/tools/reading-ui';
import { openEnds } from '../fixtures/open-ends';
import { readFixturePorts } from '../fixtures/ports-in-file';
import type { Connector } from '../runs/drawn-line';
import { connectorsOf } from './connectors';
import { readEquipment } from './equipment';
import { portName } from './port-words';

/**
 * Gathers the unconnected ends on a storey into one list of connectors and sets apart the marks of
 * those that would cover one another. Fixture ports, open ends and equipment ports are brought
 * into the same Connector shape by connectorsHere and then passed through spread. A connector
 * keeps its true position in p, while mark is where it is shown, so moving a mark doesn't move the
 * place where a run begins.
 */
const APART = 60; // mm between the marks of connections that lie over one another

export const connectorsHere = (kit: () => DrawKit): (() => Connector[]) =>
  reading(
    kit,
    (w, level) =>
      spread([
        ...readFixturePorts(w, level).filter(({ connected }) => !connected).map(({ p, dir, domain, system, size, nominal, owner, ownerGuid, name, fixture, flow }): Connector => ({
          direction: flow, owner,
          mark: [p[0], p[1]], p, axis: dir, kind: domain, system, shape: 'round', size, ...(nominal && { nominal }), end: { eq: ownerGuid, port: name }, label: [fixture && t(`mep.fixture.${fixture}`), portName(name)].filter(Boolean).join(' '),
        })),
        ...openEnds(w, level).map(({ point: p, dir, name, ownerGuid, ...end }): Connector => ({ ...end, direction: 'out', mark: [p[0], p[1]], p, axis: dir, end: { eq: ownerGuid, port: name }, label: w.read.str(w.read.a(end.owner, 'Name')) ?? '' })),
        ...readEquipment(w).filter(({ storey }) => storey === level).flatMap((eq) => connectorsOf(w, eq)),
      ]),
    [],
  );

/// Connections over one another get marks side by side, across the way they face.
export function spread(all: readonly Connector[]): Connector[] {
  // Groups by kind and by plan position rounded to 5 mm steps: x of 101 and 102 both give 20.
  // Height is left out of the key, so connections stacked above one another share a group.
  const spots = new Map<string, Connector[]>();
  for (const one of all) {
    const key = `${one.kind} ${one.p.slice(0, 2).map((value) => Math.round(value / 5)).join()}`;
    spots.set(key, [...(spots.get(key) ?? []), one]);
  }
  return [...spots.values()].flatMap((here) => {
    if (here.length === 1) return here;
    const [ax, ay] = here[0].axis;
    const long = Math.hypot(ax, ay);
    // A unit vector square to the first connector's axis in plan. An axis that is near vertical
    // has no such direction, so its marks spread along x.
    const [ux, uy] = long > 0.5 ? [-ay / long, ax / long] : [1, 0];
    // From the lowest up and centred on the true spot: three marks are shifted by -60, 0 and 60
    // mm.
    return [...here].sort((a, b) => a.p[2] - b.p[2]).map((one, i): Connector => {
      const by = (i - (here.length - 1) / 2) * APART;
      return { ...one, mark: [one.p[0] + ux * by, one.p[1] + uy * by] as Point };
    });
  });
}
