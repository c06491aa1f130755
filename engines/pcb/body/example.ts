/// A small board with everything that an enclosure has to respect.

import { Board, type PartOptions } from '../board/board';
import { footprint } from '../board/footprints';

export function exampleEnclosureBoard(): Board {
  const board = new Board({ name: 'Example board', outline: [[0, 0], [60, 0], [60, 40], [0, 40]] });
  // Each unplated 3.2 mm hole sits 3.5 mm in from two edges; `i` counts from 0, so the ids run
  // from M1 to M4.
  [[3.5, 3.5], [56.5, 3.5], [56.5, 36.5], [3.5, 36.5]].forEach(([x, y], i) => board.addHole(x, y, 3.2, false, `M${i + 1}`));
  board.cutouts.push([[24, 3], [36, 3], [36, 7], [24, 7]]);
  // The `!` skips the check for an unknown footprint, so `name` has to be one that `footprint`
  // knows.
  const add = (ref: string, name: string, options: PartOptions) => board.addPart(ref, footprint(name)!, options);
  add('U1', 'SOIC-8', { x: 22, y: 22, height: 1.75, part: 'Amplifier' });
  add('U2', 'QFP-32', { x: 40, y: 20, rot: 45, height: 1.2, part: 'Controller' });
  add('J1', 'HDR-1x6', { x: 8, y: 20, height: 8.5, part: 'Header 6' });
  add('C1', 'C0805', { x: 30, y: 33 });
  add('R1', 'R0805', { x: 30, y: 12, side: 'bottom' });
  // Given a height, the design rule check reports only top-side parts taller than 3 mm here.
  board.addKeepout('place', [[46, 29], [54, 29], [54, 35], [46, 35]], { side: 'top', height: 3, id: 'K1' });
  return board;
}
