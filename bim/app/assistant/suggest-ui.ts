/// What assistants suggest, on a card in a corner of the page. The person accepts or refuses; nothing waits
/// for them, and the card takes no focus.

import { say as tell } from '../../../shell/dialogs/message';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { AssistantControl, SuggestedChange, Suggestion } from '../../core/assistant/control';

const [robotIcon, showIcon] = iconNames('robot', 'focus-2');
const SHOWN = 5; // changes of a suggestion

/**
 * What the card cannot do by itself: its owner shows elements in the model and opens the rules.
 */
export interface SuggestionActions {
  show(guids: readonly string[]): void;
  openRules(): void;
}

/**
 * Call it once for a page: each call adds another section to the body and another listener, and
 * gives nothing back to remove them with.
 */
export function mountSuggestions(control: AssistantControl, { show, openRules }: SuggestionActions): void {
  const element = h('section', { class: 'suggestions card', 'aria-label': t('assistant.suggest'), hidden: true });
  document.body.append(element);

  // Only a failure is told. There may be no answer at all, and that passes in silence.
  const accept = async (id: number) => {
    const answer = await control.accept(id);
    if (answer?.isError) tell(t('assistant.suggest.failed', { why: String(answer.content[0].text) }), 'bad');
  };
  const showLabel = t('assistant.suggest.show');
  // Just null, undefined and empty text become a dash. A 0 or false is a real value and is shown:
  // from nothing to 0 reads "– → 0".
  const say = (value: unknown) => (value === null || value === undefined || value === '' ? '–' : String(value));
  const change = ({ name, column, old, value }: SuggestedChange) => h('li', null, h('b', null, name), ` ${column}: `, h('del', null, say(old)), ' → ', h('ins', null, say(value)));
  // With seven changes, five are listed and a last line tells of 2 more. Accepting still concerns
  // the whole suggestion, by its id.
  const row = ({ id, title, about, client, elements, changes }: Suggestion) =>
    h(
      'li',
      null,
      icon(robotIcon),
      h(
        'div',
        null,
        h('p', null, t('assistant.suggest.from', { name: client || t('assistant.unnamed'), what: about || title })),
        changes.length > 0 && h('ul', { class: 'changes' }, changes.slice(0, SHOWN).map(change), changes.length > SHOWN && h('li', null, t('assistant.suggest.more', { n: changes.length - SHOWN }))),
      ),
      elements.length > 0 && h('button', { type: 'button', class: 'icon-button small', 'aria-label': showLabel, 'data-tip': showLabel, onclick: () => show(elements) }, icon(showIcon, 'small')),
      h('button', { type: 'button', class: 'button small', onclick: () => control.refuse(id) }, t('assistant.suggest.refuse')),
      h('button', { type: 'button', class: 'button small primary', onclick: () => void accept(id) }, t('assistant.suggest.accept')),
    );
  // Each event brings the full list, and the card is drawn anew from it. An empty list hides the
  // card.
  control.on('suggest', (list) => {
    element.hidden = !list.length;
    element.replaceChildren(h('ul', { role: 'list', 'aria-live': 'polite' }, list.map(row)), h('button', { type: 'button', class: 'button small quiet', onclick: openRules }, t('assistant.suggest.rules')));
  });
}
