/// What this engine says, in English. Keys begin with "wjmotion.".

import { wording, type Text } from './shared/wording';

/**
 * `Robot` joins "wjmotion.robot." with a code such as `twice`, `type`, `axis`, `parents`, `loop`
 * or `roots` at run time, so a search for the whole key doesn't find that use, and a code and its
 * key must be renamed together. A placeholder in braces has to match the name of a field that the
 * caller hands over. For a faulty joint the caller gives `name`, `type` and `link`, whether the
 * text uses them or not. Several ids go into `name` with commas between them, which is why the
 * text for `roots` is in the plural.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'wjmotion.robot.limit': '{name} stands at {value}, outside of {lower} to {upper}.',
  'wjmotion.robot.singular': '{link} can hardly move one way here: the smallest singular value is {value}.',
  'wjmotion.robot.nolink': 'The robot has no link "{name}".',
  'wjmotion.robot.unreached': '{link} stays {error} away from its target.',
  'wjmotion.robot.roots': 'These links hang on nothing: {name}.',
  'wjmotion.robot.twice': 'Two joints are named "{name}".',
  'wjmotion.robot.type': 'The joint {name} is of an unknown type, "{type}".',
  'wjmotion.robot.axis': 'The joint {name} has no direction.',
  'wjmotion.robot.parents': 'The joint {name} moves the link "{link}", which another joint moves already.',
  'wjmotion.robot.loop': 'The joint {name} closes a loop. An arm is a tree.',

  'wjmotion.urdf.xml': 'The file is not well-formed XML: see line {line}.',
  'wjmotion.urdf.other': 'The file is XML, but no URDF: it has no robot.',
  'wjmotion.urdf.count': '{what} needs {n} numbers, not {found}.',
  'wjmotion.urdf.badnumber': '{what}: "{value}" is no number.',
  'wjmotion.urdf.what.xyz': 'The position of {what}',
  'wjmotion.urdf.what.rpy': 'The rotation of {what}',
  'wjmotion.urdf.unmoved': 'The joint {name} is read as fixed: its type, "{type}", is not known here.',
  'wjmotion.urdf.mimic': 'The joint {name} moves on its own here; the file has it follow another one.',

  'wjmotion.loops.body': '{where} names a body "{name}", which the mechanism lacks.',
  'wjmotion.loops.joint': 'Joint {n} needs its type, two points and, as a slider, a direction.',
  'wjmotion.loops.driver': 'Driver {n} needs a value and a body or joint that it can drive.',
  'wjmotion.loops.start': 'The body "{name}" needs a place and an angle to start from.',
  'wjmotion.loops.drivers.count': 'The mechanism moves in {dof} ways and has {drivers} drivers. It needs one for each.',
  'wjmotion.loops.nosolution': 'The mechanism does not go together at these values: {residual} is left open.',
  'wjmotion.loops.singular': 'The mechanism stands at or near a dead point.',
  'wjmotion.loops.kind.triple': 'Triple rocker: no link turns all the way round.',
  'wjmotion.loops.kind.change': 'Change point: the links can lie in one line.',
  'wjmotion.loops.kind.dcrank': 'Double crank: both links on the ground turn all the way round.',
  'wjmotion.loops.kind.crankrocker': 'Crank and rocker: the shortest link turns all the way round, the other one swings.',
  'wjmotion.loops.kind.drocker': 'Double rocker: both links on the ground swing.',
};

/**
 * Both functions come from one call over this table. robot.ts gives `msg` a full key and the
 * fields to fill in, and uses the result as a string: as the text of a problem, or as the message
 * of the error that `pose` throws for an unknown link.
 */
export const { msg, setTranslator } = wording(MESSAGES);
