/*
 * Holds the English texts about assistants: the folders and rules set for them, personal data, how
 * to connect, what they did and what they suggest. Some are whole sentences, others are parts that
 * code puts together, such as the outcomes that the activity list adds after a tool's name.
 */
import { texts } from '../../../base/texts';

/**
 * A text with `one` and `other` has a form for each number: 'assistant.did.elements' reads "1
 * element" for 1 and "3 elements" for 3, so both forms must be kept in step. The keys for error,
 * refused and suggested are put together from the outcome of a call, as `assistant.did.` plus its
 * name. A search for the full key does not find that use, and a renamed key would leave the
 * outcome without its text.
 */
export default texts({
  'assistant.folders': 'Folders',
  'assistant.folders.about': 'Assistants open and write files only in these folders and what is inside them. Where they may save, they also save the open model to its own file.',
  'assistant.folders.none': 'No folder yet, so assistants can’t name a file.',
  'assistant.folders.add': 'Add folder…',
  'assistant.folders.pick': 'A folder for assistants',
  'assistant.folders.remove': 'Take {path} away from assistants',
  'assistant.folders.full': 'Assistants can have up to {n} folders.',

  'assistant.file': 'In this file',
  'assistant.file.about': '{file} can have rules of its own. They only take away from what is allowed above.',
  'assistant.file.on': 'Rules for this file',
  'assistant.file.folders': 'Folders they may use with it',
  'assistant.file.note': 'Note for assistants',
  'assistant.file.note.hint': 'They read it when they begin with this file.',

  'assistant.personal': 'Personal data',
  'assistant.personal.hold': 'Hold back names, e-mail addresses and phone numbers',
  'assistant.personal.about': 'Assistants get “[name]” in place of a person that the model lists.',

  'assistant.connect': 'Connect an assistant',
  'assistant.connect.about': 'Any program that speaks the Model Context Protocol can connect. Give it this command:',
  'assistant.connect.copy': 'Copy the command',
  'assistant.connect.copied': 'The command is copied.',

  'assistant.did': 'What assistants did',
  'assistant.did.none': 'Nothing since Halvyn was started.',
  'assistant.did.error': 'did not work',
  'assistant.did.refused': 'was refused',
  'assistant.did.suggested': 'was suggested',
  'assistant.did.elements': { one: '{n} element', other: '{n} elements' },
  'assistant.unnamed': 'An assistant',
  'assistant.here': 'Connected: {names}. Shows what they may do and did.',

  'assistant.connected': '{name} is connected.',

  'assistant.suggest': 'Suggestions',
  'assistant.suggest.from': '{name} suggests: {what}',
  'assistant.suggest.more': { one: 'and {n} more', other: 'and {n} more' },
  'assistant.suggest.show': 'Show what it is about',
  'assistant.suggest.accept': 'Accept',
  'assistant.suggest.refuse': 'Refuse',
  'assistant.suggest.rules': 'What assistants may do',
  'assistant.suggest.failed': 'The suggestion could not be carried out: {why}',

  'assistant.step.open': 'Open {file}',
  'assistant.step.close': 'Close {file}',
  'assistant.step.undo': 'Undo “{what}”',
  'assistant.step.redo': 'Redo “{what}”',
  'assistant.step.nothing': 'Everything says so already',
  'assistant.step.value': { one: '{what} “{value}” on {n} element', other: '{what} “{value}” on {n} elements' },
  'assistant.step.values': { one: '{what} on {n} element', other: '{what} on {n} elements' },
});
