/*
 * Holds the messages that the coordinate system code fetches by key through `t`, mostly reasons
 * why an input can't be read or a system can't serve a model.
 */
import { texts } from '../../../base/texts';

/**
 * Names in braces must match what `parse` passes, `code` and `text`. Tests look for “loaded” in
 * the first message.
 */
export default texts({
  'crs.notloaded': 'The list of coordinate systems isn’t loaded yet.',
  'crs.p.nodef': 'This coordinate system has no definition.',
  'crs.p.deg': 'This system is in degrees. A model needs a map grid, such as UTM.',
  'crs.p.unit': 'This system’s unit isn’t the metre or the foot.',
  'crs.p.units.m': 'This system is in feet, the project in metres.',
  'crs.p.units.ft': 'This system is in metres, the project in feet.',
  'crs.p.local': 'The local placement of this system has no usable numbers.',
  'crs.p.use': 'This system’s definition can’t be used.',
  'crs.prj.not': 'This isn’t the description of a coordinate system.',
  'crs.prj.unit': 'Its unit is neither the metre nor the foot.',
  'crs.prj.own': 'No system of the catalogue has the same coordinates; its own definition is used.',
  'crs.proj.bad': 'This PROJ definition can’t be read.',
  'crs.pick.name': 'Own system',
  'crs.pick.nocode': 'There is no system EPSG:{code}.',
  'crs.pick.none': 'No system is called “{text}”.',
});
