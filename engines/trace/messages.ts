/// What this engine says, in English. Keys begin with "wjtrace.".

import { wording, type Text } from './shared/wording';

/**
 * Callers fill the names in braces, so a renamed one must change at its calls too. `readReqif`
 * builds its keys from a code, as in `wjtrace.reqif.${code}`, so a search for a whole key such as
 * "wjtrace.reqif.retyped" won't find its use. `readTrace` catches what `add`, `link` and `record`
 * throw and puts that text into {why}, counted by its exact wording: two items without an id give
 * n = 2 and why = "An item needs an id.", while two repeated ids give two problems with n = 1, as
 * {id} makes their texts differ.
 */
export const MESSAGES: Readonly<Record<string, Text>> = {
  'wjtrace.model.id': 'An item needs an id.',
  'wjtrace.model.twice': 'There already is an item "{id}".',
  'wjtrace.model.unknown': 'There is no item "{id}".',
  'wjtrace.model.items': 'A model holds at most {max} items.',
  'wjtrace.model.links': 'A model holds at most {max} links.',
  'wjtrace.model.link': '"{type}" is no type of link.',
  'wjtrace.model.outcome': '"{outcome}" is no outcome of a test.',
  'wjtrace.read.left': { one: 'One entry was left out: {why}', other: '{n} entries were left out: {why}' },
  'wjtrace.csv.requirement': 'Requirement',
  'wjtrace.csv.title': 'Title',
  'wjtrace.csv.status': 'Status',
  'wjtrace.csv.satisfied': 'Satisfied by',
  'wjtrace.csv.verified': 'Verified by',
  'wjtrace.csv.results': 'Results',
  'wjtrace.csv.state': 'State',
  'wjtrace.csv.design': 'Design',
  'wjtrace.csv.implementation': 'Implementation',
  'wjtrace.csv.test': 'Test',
  'wjtrace.csv.result': 'Result',
  'wjtrace.csv.complete': 'Complete',
  'wjtrace.dhf.empty': 'The section "{section}" has no document.',
  'wjtrace.dhf.version': 'The document {id} has no version.',
  'wjtrace.dhf.disclaimer':
    'This index lists the documents that the model names. Whether they are complete and meet a regulation is for the responsible people to judge.',
  'wjtrace.vee.design': 'The requirement {id} has no design.',
  'wjtrace.vee.implementation': 'The design {id} has no implementation.',
  'wjtrace.vee.test': 'The requirement {id} has no test.',
  'wjtrace.vee.notrun': 'The test {id} was never run.',
  'wjtrace.vee.fail': 'The test {id} failed.',
  'wjtrace.vee.blocked': 'The test {id} was blocked.',
  'wjtrace.vee.satisfies': '{id} satisfies nothing.',
  'wjtrace.vee.verifies': 'The test {id} verifies nothing.',
  'wjtrace.vee.stray': 'There is a result for the test {id}, which the model lacks.',
  'wjtrace.reqif.malformed': 'The file is not well-formed XML: see line {line}.',
  'wjtrace.reqif.bytes': 'The file is larger than 50 MB.',
  'wjtrace.reqif.depth': 'The file nests its elements too deeply.',
  'wjtrace.reqif.nodes': 'The file has too many elements.',
  'wjtrace.reqif.other': 'The file is XML, but not ReqIF.',
  'wjtrace.reqif.link': { one: 'One relation names an object that the file lacks.', other: '{n} relations name objects that the file lacks.' },
  'wjtrace.reqif.retyped': {
    one: 'One relation is of a type unknown here and was read as "references".',
    other: '{n} relations are of types unknown here and were read as "references".',
  },
};

/**
 * This must stay below the table, since a `const` can't be read before its own line has run. Both
 * functions come from one call, and model.ts passes them on to the checks and the ReqIF code.
 */
export const { msg, setTranslator } = wording(MESSAGES);
