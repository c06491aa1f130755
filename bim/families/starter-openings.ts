/// Doors and windows to start from. A leaf hangs at x = 0 and opens towards +y.

import { box, frame, row, type Starter } from './starter-parts';

/**
 * Usual sizes that the flush, panelled and half glazed doors share. The names are the ones the
 * formulas read, so renaming Frame here would also mean changing the helpers below and the frame
 * in starter-parts. A pair without a third entry becomes a length. The const assertion keeps the
 * pairs as tuples, which the params of a Starter ask for; without it they would widen to arrays of
 * texts and numbers. A door may spread this and add its own, as the panelled one does with Panels,
 * while one with other usual sizes lists them itself, such as the fire door with 1010 by 2125.
 */
const SIZE = [['Width', 900], ['Height', 2100], ['Frame', 50]] as const;
/**
 * Texts and not numbers, because they go straight into formulas. They make a leaf 40 thick, which
 * stays within a frame of depth 100, since that reaches from -50 to 50. The handles start from
 * both faces and stand out 50: from 45 to 95 in front and from -45 to 5 behind. Those outer ends
 * are written out, so they have to move along when a face does. The same holds for what is set
 * back into the leaf: the panel from 15 to 35 lies 10 behind both faces, and the glass from 18 to
 * 32 lies 13 behind.
 */
const [BACK, FRONT] = ['5', '45']; // of a leaf
/**
 * Corners of a box that fills the opening between the two posts of the frame: Width 900 and Frame
 * 50 give x from 50 to 850. The heights come first among the arguments, as they differ from use to
 * use, but the result is in the order x, y, z that box takes. Without y0 and y1 the box is as deep
 * as a leaf; glass and metal parts pass their own, such as -12 and 12. It reads the params Width
 * and Frame, so an entry without a Frame, like the barn door or the garage door, can't use it.
 */
const inside = (z0: string, z1: string, y0 = BACK, y1 = FRONT) => ['Frame', 'Width - Frame', y0, y1, z0, z1] as const;
/**
 * A whole leaf in one box: 5 clear of the floor, and up to the underside of the frame's head. With
 * the shared sizes it goes from 50 to 850 in x and from 5 to 2050 in z, so it is 800 wide and 2045
 * high. As these are formulas, the leaf follows when the door is made wider or its frame thicker,
 * and no corner has to be worked out again. Doors whose leaf is put together from several parts
 * keep the same 5 and the same upper edge, but give each part its own corners.
 */
const LEAF = inside('5', 'Height - Frame');

/// A handle on both sides, near the edge that opens.
const handles = (x = 'Width - Frame - 130') => [box('metal', [x, `${x} + 110`, FRONT, '95', '1040', '1060'], { detail: 'medium' }), box('metal', [x, `${x} + 110`, '-45', BACK, '1040', '1060'], { detail: 'medium' })];

/// A frame all round, with glass in it.
const pane = (depth = '70') => [...frame(depth), box('white', ['Frame', 'Width - Frame', `-${depth} / 2`, `${depth} / 2`, '0', 'Frame']), box('glass', inside('Frame', 'Height - Frame', '-12', '12'))];

/**
 * Bars between panes are one fewer than the panes: Width 1200, Frame 60 and Columns 2 put a single
 * bar at 60 + 1080 / 2 = 600, from 580 to 620, and Rows 1 gives a count of 0. The ribbon window
 * first rounds its panes up: ceil(4800 / 1200) = 4, so three bars stand 1200 apart. In the plain
 * door, Glazed chooses between a full leaf and a leaf of rails and glass, so both must keep
 * opposite conditions. WallThickness stands in no params here, so it has to come from the
 * evaluation.
 */
export const OPENINGS: readonly Starter[] = [
  {
    key: 'window', category: 'window', base: 'win-fixed', params: [['Width', 1200], ['Height', 1200], ['Frame', 60], ['Columns', 2, 'integer'], ['Rows', 1, 'integer']],
    solids: [
      ...frame('70'),
      box('white', ['Frame', 'Width - Frame', '-35', '35', '0', 'Frame']),
      box('glass', ['Frame', 'Width - Frame', '-12', '12', 'Frame', 'Height - Frame']),
      box('white', ['Frame + (Width - 2 * Frame) / Columns - 20', 'Frame + (Width - 2 * Frame) / Columns + 20', '-25', '25', 'Frame', 'Height - Frame'], row('Columns - 1', '(Width - 2 * Frame) / Columns')),
      box('white', ['Frame', 'Width - Frame', '-25', '25', 'Frame + (Height - 2 * Frame) / Rows - 20', 'Frame + (Height - 2 * Frame) / Rows + 20'], row('Rows - 1', '0', '(Height - 2 * Frame) / Rows')),
    ],
  },
  {
    key: 'door', category: 'door', base: 'door-single', params: [['Width', 900], ['Height', 2100], ['Frame', 50], ['Glazed', 1, 'yesno']],
    solids: [
      ...frame('WallThickness'),
      box('wood', ['Frame', 'Width - Frame', 'WallThickness / 2 - 40', 'WallThickness / 2', '5', 'Height - Frame'], { visible: 'not Glazed' }),
      box('wood', ['Frame', 'Frame + 110', 'WallThickness / 2 - 40', 'WallThickness / 2', '5', 'Height - Frame'], { ...row('2', 'Width - 2 * Frame - 110'), visible: 'Glazed' }),
      box('wood', ['Frame + 110', 'Width - Frame - 110', 'WallThickness / 2 - 40', 'WallThickness / 2', '5', '205'], { ...row('2', '0', 'Height - Frame - 205'), visible: 'Glazed' }),
      box('glass', ['Frame + 110', 'Width - Frame - 110', 'WallThickness / 2 - 28', 'WallThickness / 2 - 12', '205', 'Height - Frame - 200'], { visible: 'Glazed' }),
      box('metal', ['Width - Frame - 130', 'Width - Frame - 30', 'WallThickness / 2', 'WallThickness / 2 + 50', '1040', '1060'], { detail: 'medium' }),
    ],
  },
  { key: 'flushdoor', category: 'door', base: 'door-single', params: SIZE, solids: [...frame('100'), box('white', LEAF), ...handles()] },
  {
    key: 'paneldoor', category: 'door', base: 'door-single', params: [...SIZE, ['Panels', 3, 'integer']],
    solids: [
      ...frame('100'), box('wood', inside('5', 'Height - Frame', '15', '35')),
      box('wood', ['Frame', 'Frame + 110', BACK, FRONT, '5', 'Height - Frame'], row('2', 'Width - 2 * Frame - 110')),
      box('wood', ['Frame + 110', 'Width - Frame - 110', BACK, FRONT, '5', '125'], row('Panels + 1', '0', '(Height - Frame - 125) / Panels')),
      ...handles(),
    ],
  },
  {
    key: 'halfglazed', category: 'door', base: 'door-glazed', params: SIZE,
    solids: [...frame('100'), box('wood', inside('5', 'Height * 0.45')), box('wood', ['Frame', 'Frame + 110', BACK, FRONT, 'Height * 0.45', 'Height - Frame'], row('2', 'Width - 2 * Frame - 110')), box('wood', ['Frame + 110', 'Width - Frame - 110', BACK, FRONT, 'Height - Frame - 110', 'Height - Frame']), box('glass', ['Frame + 110', 'Width - Frame - 110', '18', '32', 'Height * 0.45', 'Height - Frame - 110']), ...handles()],
  },
  {
    key: 'frenchdoor', category: 'door', base: 'door-double', params: [['Width', 1600], ['Height', 2200], ['Frame', 50], ['Rows', 4, 'integer']],
    solids: [
      ...frame('100'),
      box('white', ['Frame', 'Frame + 80', BACK, FRONT, '5', 'Height - Frame'], row('2', 'Width - 2 * Frame - 80')),
      box('white', ['Width / 2 - 82', 'Width / 2 - 2', BACK, FRONT, '5', 'Height - Frame'], row('2', '84')),
      box('glass', inside('205', 'Height - Frame - 80', '18', '32')),
      box('white', ['Frame + 80', 'Width - Frame - 80', BACK, FRONT, '5', '205']),
      box('white', ['Frame + 80', 'Width - Frame - 80', BACK, FRONT, 'Height - Frame - 80', 'Height - Frame']),
      box('white', ['Frame + 80', 'Width - Frame - 80', '12', '38', '205 + (Height - Frame - 285) / Rows - 12', '205 + (Height - Frame - 285) / Rows + 12'], row('Rows - 1', '0', '(Height - Frame - 285) / Rows')),
    ],
  },
  {
    key: 'glassdoor', category: 'door', base: 'door-glazed', params: [['Width', 900], ['Height', 2100], ['Frame', 20]],
    solids: [box('metal', ['0', 'Frame', '-20', '20', '0', 'Height'], row('2', 'Width - Frame')), box('metal', inside('Height - Frame', 'Height', '-20', '20')), box('glass', inside('8', 'Height - Frame', '-5', '5')), box('metal', ['Width - Frame - 90', 'Width - Frame - 65', '5', '45', '700', '1300'], { detail: 'medium' })],
  },
  {
    key: 'frontdoor', category: 'door', base: 'door-sidelites', params: [['Width', 1500], ['Height', 2200], ['Frame', 70], ['Light', 400]],
    solids: [
      ...frame('110'), box('white', ['Width - Frame - Light', 'Width - Light', '-55', '55', '0', 'Height - Frame']), box('glass', ['Width - Light', 'Width - Frame', '-12', '12', '40', 'Height - Frame']), box('white', ['Width - Light', 'Width - Frame', '-55', '55', '0', '40']),
      box('dark', ['Frame', 'Width - Frame - Light', BACK, '60', '5', 'Height - Frame']),
      box('metal', ['Width - Frame - Light - 90', 'Width - Frame - Light - 60', '60', '110', '600', '1600'], { detail: 'medium' }), box('metal', ['Frame + 120', 'Width - Frame - Light - 160', '60', '66', '1000', '1060'], { detail: 'fine' }),
    ],
  },
  {
    key: 'firedoor', category: 'door', base: 'door-single', params: [['Width', 1010], ['Height', 2125], ['Frame', 60]],
    solids: [box('dark', ['0', 'Frame', '-70', '70', '0', 'Height'], row('2', 'Width - Frame')), box('dark', inside('Height - Frame', 'Height', '-70', '70')), box('solid', inside('5', 'Height - Frame', '0', '62')), box('glass', ['Width - Frame - 330', 'Width - Frame - 130', '-1', '63', '1350', '1850']), box('dark', ['Frame + 60', 'Width - Frame - 160', '62', '110', 'Height - Frame - 130', 'Height - Frame - 70'], { detail: 'medium' }), box('metal', ['Width - Frame - 150', 'Width - Frame - 40', '62', '115', '1040', '1060'], { detail: 'medium' })],
  },
  {
    key: 'barndoor', category: 'door', base: 'door-barn', params: [['Width', 900], ['Height', 2100], ['Boards', 6, 'integer']],
    solids: [box('wood', ['-60', '-60 + (Width + 120) / Boards - 4', 'WallThickness / 2 + 20', 'WallThickness / 2 + 55', '10', 'Height + 60'], row('Boards', '(Width + 120) / Boards')), box('wood', ['-60', 'Width + 60', 'WallThickness / 2 + 55', 'WallThickness / 2 + 75', '250', '400'], row('2', '0', 'Height - 600')), box('dark', ['-60', '2 * Width + 60', 'WallThickness / 2 + 25', 'WallThickness / 2 + 45', 'Height + 130', 'Height + 170']), box('dark', ['60', '100', 'WallThickness / 2 + 45', 'WallThickness / 2 + 85', 'Height - 150', 'Height + 200'], row('2', 'Width - 160'))],
  },
  {
    key: 'garagedoor', category: 'door', base: 'door-garage', params: [['Width', 2500], ['Height', 2125], ['Sections', 4, 'integer']],
    solids: [box('white', ['0', 'Width', '-20', '20', '4', 'Height / Sections - 4'], row('Sections', '0', 'Height / Sections')), box('metal', ['Width / 2 - 80', 'Width / 2 + 80', '20', '50', 'Height / Sections - 60', 'Height / Sections - 35'], { detail: 'medium' })],
  },

  { key: 'plainwindow', category: 'window', base: 'win-picture', params: [['Width', 2000], ['Height', 1500], ['Frame', 50]], solids: pane() },
  {
    key: 'casements', category: 'window', base: 'win-casement', params: [['Width', 1400], ['Height', 1300], ['Frame', 55], ['Columns', 2, 'integer']],
    solids: [
      ...pane('80'),
      box('white', ['Frame', 'Frame + 55', '-10', '55', 'Frame', 'Height - Frame'], row('Columns', '(Width - 2 * Frame) / Columns')),
      box('white', ['Frame + (Width - 2 * Frame) / Columns - 55', 'Frame + (Width - 2 * Frame) / Columns', '-10', '55', 'Frame', 'Height - Frame'], row('Columns', '(Width - 2 * Frame) / Columns')),
      box('white', ['Frame', 'Width - Frame', '-10', '55', 'Frame', 'Frame + 55'], row('2', '0', 'Height - 2 * Frame - 55')),
    ],
  },
  {
    key: 'shutters', category: 'window', base: 'win-casement', params: [['Width', 1000], ['Height', 1200], ['Frame', 60], ['Slats', 16, 'integer']],
    solids: [
      ...pane(),
      box('wood', ['-Width / 2 - 10', '-Width / 2 + 50', '-WallThickness / 2 - 45', '-WallThickness / 2 - 10', '0', 'Height'], row('2', 'Width / 2 - 50')), box('wood', ['Width', 'Width + 60', '-WallThickness / 2 - 45', '-WallThickness / 2 - 10', '0', 'Height'], row('2', 'Width / 2 - 50')),
      box('wood', ['-Width / 2 + 50', '-50', '-WallThickness / 2 - 38', '-WallThickness / 2 - 17', '10', '10 + (Height - 20) / Slats * 0.8'], row('Slats', '0', '(Height - 20) / Slats')), box('wood', ['Width + 60', 'Width * 1.5 - 50', '-WallThickness / 2 - 38', '-WallThickness / 2 - 17', '10', '10 + (Height - 20) / Slats * 0.8'], row('Slats', '0', '(Height - 20) / Slats')),
    ],
  },
  { key: 'sillwindow', category: 'window', base: 'win-tiltturn', params: [['Width', 1200], ['Height', 1400], ['Frame', 70], ['Sill', 40]], solids: [...pane('80'), box('stone', ['0', 'Width', '40', 'WallThickness / 2 + Sill', '0', '25']), box('metal', ['0', 'Width', '-WallThickness / 2 - Sill', '-40', '0', '15'])] },
  {
    key: 'sashwindow', category: 'window', base: 'win-hung', params: [['Width', 900], ['Height', 1600], ['Frame', 60]],
    solids: [
      ...frame('110'), box('white', ['Frame', 'Width - Frame', '-55', '55', '0', '40']),
      ...([['5', '45', '40', 'Height / 2 + 20'], ['-45', '-5', 'Height / 2 - 20', 'Height - Frame']] as const).flatMap(([y0, y1, z0, z1]) => [box('white', ['Frame', 'Frame + 45', y0, y1, z0, z1], row('2', 'Width - 2 * Frame - 45')), box('white', ['Frame', 'Width - Frame', y0, y1, z0, `${z0} + 45`]), box('white', ['Frame', 'Width - Frame', y0, y1, `${z1} - 45`, z1]), box('glass', ['Frame + 45', 'Width - Frame - 45', `(${y0} + ${y1}) / 2 - 5`, `(${y0} + ${y1}) / 2 + 5`, `${z0} + 45`, `${z1} - 45`])]),
    ],
  },
  {
    key: 'ribbonwindow', category: 'window', base: 'win-fixed', params: [['Width', 4800], ['Height', 900], ['Frame', 50], ['Pane', 1200]],
    solids: [...pane('90'), box('white', ['Width / ceil(Width / Pane) - 25', 'Width / ceil(Width / Pane) + 25', '-45', '45', 'Frame', 'Height - Frame'], row('ceil(Width / Pane) - 1', 'Width / ceil(Width / Pane)'))],
  },
  { key: 'louvrewindow', category: 'window', base: 'win-louvred', params: [['Width', 800], ['Height', 1200], ['Frame', 50], ['Slats', 12, 'integer']], solids: [...frame('100'), box('white', ['Frame', 'Width - Frame', '-50', '50', '0', 'Frame']), box('glass', inside('Frame + 10', 'Frame + 18', '-48', '48'), row('Slats', '0', '(Height - 2 * Frame - 20) / Slats'))] },
];
