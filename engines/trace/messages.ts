/// What this engine says, in English. Keys begin with "wjtrace.".

import { wording, type Text } from './shared/wording';

export const MESSAGES: Readonly<Record<string, Text>> = {};

export const { msg, setTranslator } = wording(MESSAGES);
