/*
 * Holds the English texts for opening files, for reasons why a command can't run, and for the
 * workspace's hints and panel titles. Code refers to them by key, as `t('busy.wait')` in the
 * adapter does.
 */
import { texts } from '../../base/texts';

/**
 * Names in braces are filled in by the caller, so renaming one means changing the calls that pass
 * it. With n = 20 and total = 50, 'open.elements' reads "20 of 50 elements". Keys are part of the
 * code as well: a changed key must be changed wherever it is asked for.
 */
export default texts({
  'app.why.nomodel': 'Open a model first.',
  'app.why.noselection': 'Select something first.',
  'input.why.nostart': 'Drawing begins with a building. Start one, or open a model.',
  'busy.wait': 'One moment: the last action is still running.',

  'open.reading': 'Opening {file}',
  'open.elements': '{n} of {total} elements',
  'open.done': '{file} is open.',
  'open.stopped': 'Opening {file} was stopped.',
  'open.failed': '{file} could not be opened: {why}',
  'open.toomany': 'No more than {n} models can be open at once.',
  'open.kind': '{file} holds no building model that can be opened here.',
  'open.drawing': '{file} is a drawing. DWG and DXF can’t be opened here yet.',
  'open.converting': 'Converting {file}',
  'open.broken': 'Part of the file can’t be read: {text}',
  'open.notes': 'Opening',
  'open.xml.unknown': 'The value {attribute} of {entity} is not part of the schema and was left out.',
  'open.xml.reference': '{attribute} of {entity} refers to something that is not in the file.',
  'ui.hint.trysample.fail': 'The sample house could not be opened: {why}',
  'open.loading': 'Starting …',
  'ifc.units.notgiven': '{file} was not opened, because its length unit is not known.',
  'ifc.units.none': '{file} states no length unit and was read in metres.',
  'ifc.units.stated': 'Length unit: {unit}.',
  'ifc.units.mm': 'units of {mm} mm',

  'ws.noifc': 'No model',
  'ws.modify': 'Select',
  'ws.opt.select': 'Click an element to see its properties. [Ctrl] adds to the selection.',
  'ws.opt.open': 'Open a model or start a new building.',
  'ws.opt.busy': 'Working …',
  'ws.view.3d': '3D',

  'panel.model': 'Model',
  'panel.properties': 'Properties',
  'panel.actions': 'Actions',
});
