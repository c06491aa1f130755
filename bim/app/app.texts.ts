import { texts } from '../../base/texts';

export default texts({
  'app.why.nomodel': 'Open a model first.',
  'app.why.noselection': 'Select something first.',
  'busy.wait': 'One moment: the last action is still running.',

  'open.reading': 'Opening {file}',
  'open.elements': '{n} of {total} elements',
  'open.done': '{file} is open.',
  'open.stopped': 'Opening {file} was stopped.',
  'open.failed': '{file} could not be opened: {why}',
  'open.toomany': 'No more than {n} models can be open at once.',
  'open.kind': '{file} is no IFC model.',
  'open.loading': 'Starting …',
  'ifc.units.notgiven': '{file} was not opened, because its length unit is not known.',
  'ifc.units.none': '{file} states no length unit and was read in metres.',
  'ifc.units.stated': 'Its lengths are in {unit}.',
  'ifc.units.mm': 'units of {mm} mm',

  'ws.noifc': 'No model',
  'ws.modify': 'Select',
  'ws.opt.select': 'Click an element to see its properties. [Ctrl] adds to the selection.',
  'ws.opt.open': 'Open a model or start a new building.',
  'ws.opt.busy': 'Working …',
  'ws.view.3d': '3D',

  'panel.model': 'Model',
  'panel.properties': 'Properties',
});
