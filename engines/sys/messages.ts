/// What this engine says, in English. Keys begin with "blockdiagram.m.".

import { wording, type Text } from './shared/wording';

/**
 * Names in braces are filled from the second argument of msg and must match the caller's spelling:
 * evalExpr passes { t: token } for unknown_name, so {t} stands for the name it could not find. The
 * type is a plain Record<string, Text>, so the compiler does not notice a misspelt key. Before
 * renaming a key, search for its last part too, since readModelica joins
 * "blockdiagram.m.modelica." with a short code such as "no_model". The {why} of modelica.value
 * takes the text of a caught error, which may itself come from this table.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'blockdiagram.m.control.tf_the_denominator_is_zero': 'A transfer function needs numbers as coefficients and a denominator that is not zero.',
  'blockdiagram.m.control.tf2ss_the_numerator_has_a': 'The numerator has a higher degree than the denominator, so the system has no state space.',
  'blockdiagram.m.control.c2d_the_system_is_already': 'The system is sampled already.',
  'blockdiagram.m.control.c2d_a_delay_is_not': 'A system with a dead time is not discretised. Leave the dead time out and add it in whole samples.',

  'blockdiagram.m.model.unknown_element_type': '{id}: there is no element of the type "{type}".',
  'blockdiagram.m.model.id_used_twice': 'Two elements have the id "{id}".',
  'blockdiagram.m.model.node_is_but_this_element': '{id}: the node "{key}" is {nodeDom}, but this element is {dom}.',
  'blockdiagram.m.model.value': '{id}: "{value}" is no value for {name}.',
  'blockdiagram.m.model.figures': '{id}: its start value and its sine need to be numbers.',
  'blockdiagram.m.solve.nothing_ties_node': 'Nothing ties these nodes to the ground: {list}.',
  'blockdiagram.m.solve.nothing_ties_nodes': 'Nothing ties these nodes to the ground: {list} and {n} more.',
  'blockdiagram.m.solve.singular': 'The network has no single solution: sources work against each other, or a value is free.',
  'blockdiagram.m.solve.singular_operating_point':
    'The network has no single state of rest: sources work against each other, or something keeps charging or speeding up.',
  'blockdiagram.m.solve.singular_at_time': 'The network has no single solution at {t} s.',
  'blockdiagram.m.solve.the_operating_point_did_not': 'The operating point was not found.',
  'blockdiagram.m.solve.no_step': 'The run stopped at {t} s: no solution was found.',
  'blockdiagram.m.solve.time': 'A run needs an end and a step above 0, and at most ten million steps.',

  'blockdiagram.m.modelica.unexpected_end_of_expression': 'The expression ends too early.',
  'blockdiagram.m.modelica.unknown_name': 'There is no value named "{t}".',
  'blockdiagram.m.modelica.no_model': 'The text holds no Modelica model.',
  'blockdiagram.m.modelica.statement': 'This is not read here: {text}',
  'blockdiagram.m.modelica.value': '{id}: {why}',
};

/**
 * Runs while the module loads, so it has to stand below MESSAGES, a const that can't be read
 * before its own line has run.
 */
export const { msg, setTranslator } = wording(MESSAGES);
