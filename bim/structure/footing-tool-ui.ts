/// Placing foundations: pad footings, pile caps with their piles, and lone piles.

import { add, distance, turned, type Point } from '../../base/plane';
import { iconNames } from '../../shell/icons/icon';
import type { DrawExtension, DrawKit } from '../plan/draw/kit';
import { createOptions, fieldsOf, type OptionField } from '../plan/tools/options-ui';
import { spotTool } from '../plan/tools/spot-tool-ui';
import { capSize, FOOTING_DEFAULTS, footingAt, PILE_COUNTS, PILE_DEFAULTS, pileLayout, placeFootings, placePiles } from './footings';
import type { Structure } from './structure-here-ui';

const [footingIcon, columnIcon] = iconNames('footing', 'column');

export function footingTool(kit: () => DrawKit, structure: Structure): DrawExtension {
  const { t } = kit();
  // One object for all three kinds, so shared values survive a change of kind. The length of a
  // lone pile is kept as long, because length already means the side of a pad.
  const settings = { ...FOOTING_DEFAULTS, kind: 'pad' as 'pad' | 'pilecap' | 'pile', diameter: PILE_DEFAULTS.diameter, long: PILE_DEFAULTS.length, lowerColumns: true };
  const place = (points: readonly Point[]) => {
    const { level, commit } = kit();
    // Takes out what belongs to the tool or to lone piles, so that the rest can be passed on as a
    // footing's fields.
    const { kind, diameter, long, lowerColumns, ...footing } = settings;
    if (!level) return;
    // A lone pile takes its top and its kind from the footing fields, which the options show for
    // it too. For the others, kind is put back after having been taken out above.
    const operation =
      kind === 'pile'
        ? placePiles({ storey: level.guid, points, diameter, length: long, top: footing.top, kind: footing.pileKind })
        : placeFootings({ storey: level.guid, points, lowerColumns, ...footing, kind });
    commit(operation, { label: t(`struct.footing.${kind}`), verb: t('model.verb.placed') });
  };
  const underColumns = () => {
    const { columns, footings, piles } = structure();
    // A column is passed over when its point lies on a footing or within the radius of a pile, so
    // pressing the button again adds foundations just for the columns that lack one.
    const points = columns.map(({ at }) => at).filter((at) => !footingAt(footings, at) && !piles.some((pile) => distance(pile.at, at) <= pile.diameter / 2));
    if (points.length) place(points);
    else kit().status(t(columns.length ? 'struct.footing.allthere' : 'struct.footing.nocolumns'), true);
  };
  // The fields are listed from the present kind, so a pile cap shows its pile pattern and no width
  // or length: those follow from the pattern.
  const options = createOptions(kit, (): OptionField[] => {
    const { choice, length, flag } = fieldsOf(settings);
    const { kind } = settings;
    const pileKind = choice('pileKind', t('struct.pilekind'), [['bored', t('struct.pilekind.bored')], ['driven', t('struct.pilekind.driven')]]);
    // The choice works with texts while the settings need a number, hence the conversion both
    // ways.
    const piles: OptionField = { kind: 'choice', id: 'piles', label: t('struct.piles'), value: String(settings.piles), choices: PILE_COUNTS.map((n) => [String(n), String(n)]), set: (n) => void (settings.piles = Number(n)) };
    return [
      choice('kind', t('struct.kind'), (['pad', 'pilecap', 'pile'] as const).map((each) => [each, t(`struct.footing.${each}`)])),
      ...(kind === 'pad' ? [length('width', t('struct.width')), length('length', t('struct.length'))] : []),
      ...(kind === 'pilecap' ? [piles, length('pileSpacing', t('grid.spacing')), length('pileDia', t('struct.diameter')), length('pileLength', t('struct.pilelength'))] : []),
      ...(kind === 'pile' ? [length('diameter', t('struct.diameter')), length('long', t('struct.length'))] : [length('thickness', t('struct.thickness'))]),
      ...(kind === 'pad' ? [] : [pileKind]),
      length('top', t('struct.offset'), -Infinity),
      ...(kind === 'pile' ? [] : [flag('lowerColumns', t('struct.lower'))]),
      { kind: 'button', id: 'columns', label: t('struct.undercolumns'), icon: columnIcon, run: underColumns },
    ];
  });

  return spotTool(kit, {
    tool: 'footing',
    snaps: true,
    face: () => ({ label: t('model.footing'), icon: footingIcon, hint: t('struct.hint.footing') }),
    options,
    click: (p) => place([p]),
    show(overlay, p) {
      const { kind, angle, piles, pileSpacing, pileDia, diameter } = settings;
      // Takes a ring around the footing's middle, turns it and then moves it to the pointer. Piles
      // of a cap pass through it as well, so the pattern turns with the cap.
      const put = (ring: readonly Point[]) => overlay.walls.push(ring.map((corner) => add(p, turned(corner, (angle * Math.PI) / 180))));
      if (kind === 'pile') return void put(circle([0, 0], diameter));
      // The same capSize sizes the cap when it is written, so the preview matches the result. Four
      // piles of 300 at a spacing of 900 give 900 + 300 + 2 × 150 = 1500 each way.
      const size = kind === 'pad' ? settings : capSize(piles, pileSpacing, pileDia);
      const [x, y] = [size.width / 2, size.length / 2];
      put([[-x, -y], [x, -y], [x, y], [-x, y]]);
      if (kind === 'pilecap') for (const pile of pileLayout(piles, pileSpacing)) put(circle(pile, pileDia));
      return undefined;
    },
    // Turns in steps of 45 degrees and starts again at 0 after 135.
    turn: () => void (settings.angle = (settings.angle + 45) % 180),
  });
}

/**
 * A ring of 24 points, 15 degrees apart, for the preview; the written pile has a true circle as
 * its section.
 */
const circle = (centre: Point, diameter: number): Point[] =>
  Array.from({ length: 24 }, (_, i) => add(centre, [(diameter / 2) * Math.cos((i * Math.PI) / 12), (diameter / 2) * Math.sin((i * Math.PI) / 12)]));
