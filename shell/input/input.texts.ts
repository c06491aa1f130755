/*
 * Gives the wording of the mouse settings; the keys of the three buttons are put together at run
 * time from `input.` and the button's name.
 */
import { texts } from '../../base/texts';

export default texts({
  'input.page': 'Mouse',
  'input.mouse': 'Mouse and trackpad',
  'input.turn': 'Turns the 3D view',
  'input.pan': 'Pans plans and the 3D view',
  'input.left': 'Left button',
  'input.middle': 'Middle button',
  'input.right': 'Right button',
  'input.speed': 'Wheel speed',
  'input.wheel': 'Two fingers on a trackpad zoom instead of panning',
  'input.drag': 'Dragging over an empty part of the plan selects what lies inside',
});
