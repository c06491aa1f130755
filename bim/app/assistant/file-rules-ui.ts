/// Rules for the file that is open: which of the permissions hold there, which folders, and a note that
/// assistants read first. They can only take away.

import { grants, PERMISSION_LEVELS, type PermissionLevel } from '../../../base/control-channel';
import { settingsSection } from '../../../shell/dialogs/settings-ui';
import { h } from '../../../shell/look/h';
import { t } from '../../../shell/texts/i18n';
import type { AssistantControl } from '../../core/assistant/control';
import type { FileRule } from '../../core/assistant/prefs';
import { redraw } from './redraw';

export interface FileRules {
  /// Name of the open file, or nothing.
  file(): string | null;
  /**
   * Null means that the open file has no rule, and the switch is then drawn as off.
   */
  read(): FileRule | null;
  /**
   * Takes the whole rule, not a change to it; null removes the rule.
   */
  write(rule: FileRule | null): void;
}

/**
 * Draws at once and again at each change of the control. The function it returns is for the caller
 * to draw again when something else has changed, such as the open file.
 */
export function mountFileRules(control: AssistantControl, rules: FileRules, container: HTMLElement): () => void {
  const draw = () => {
    const file = rules.file();
    container.hidden = !file || !control.enabled;
    if (!file) return container.replaceChildren();
    const rule = rules.read();
    // Builds on the rule as read at this drawing, so a second change keeps the first only if a
    // drawing came in between. The rule is not null here, because the parts that call this are
    // drawn only where there is one.
    const keep = (change: Partial<FileRule>) => rules.write({ ...rule!, ...change });
    const toggle = h('input', {
      type: 'checkbox',
      role: 'switch',
      class: 'switch',
      checked: rule !== null,
      // A new rule starts with the levels that the control grants now, so switching it on takes
      // nothing away yet. Switching it off drops the note and the chosen folders too.
      onchange: () => rules.write(toggle.checked ? { groups: PERMISSION_LEVELS.filter((level) => grants(control.groups, level)), note: '' } : null),
    });
    redraw(
      container,
      settingsSection(
        t('assistant.file'),
        h('p', { class: 'muted' }, t('assistant.file.about', { file })),
        h('label', { class: 'field check' }, toggle, h('span', null, t('assistant.file.on'))),
        rule && h('div', { class: 'stack' }, levels(rule, keep), folders(rule, keep), note(rule, keep)),
      ),
    );
  };

  const levels = ({ groups }: FileRule, keep: (change: Partial<FileRule>) => void) => {
    const box = (level: PermissionLevel) => {
      // Asks whether the remaining levels would still grant this one. If so, unticking it would
      // change nothing, so its box is locked.
      const implied = grants(groups.filter((other) => other !== level), level); // by one above it
      const input = h('input', {
        type: 'checkbox',
        checked: grants(groups, level) && grants(control.groups, level),
        disabled: implied || !grants(control.groups, level),
        // Touches this level alone. Levels in the rule that the control does not grant at present
        // stay in it, though their boxes are drawn unticked.
        onchange: () => keep({ groups: input.checked ? [...groups, level] : groups.filter((other) => other !== level) }),
      });
      return h('label', { class: 'field check' }, input, h('span', null, t(`settings.assistants.${level}`)));
    };
    return h('fieldset', { class: 'stack bare' }, h('legend', null, t('settings.assistants.may')), PERMISSION_LEVELS.map(box));
  };

  const folders = (rule: FileRule, keep: (change: Partial<FileRule>) => void) => {
    // A rule without folders follows the control's list, including folders added later. The first
    // tick or untick turns it into a list of its own.
    const chosen = rule.folders ?? control.folders;
    const box = (path: string) => {
      const input = h('input', {
        type: 'checkbox',
        checked: chosen.includes(path),
        // Goes through the control's folders, so their order holds and paths no longer among them
        // drop out. With A, B and C all chosen, unticking B keeps A and C.
        onchange: () => keep({ folders: control.folders.filter((other) => (other === path ? input.checked : chosen.includes(other))) }),
      });
      return h('label', { class: 'field check' }, input, h('span', null, path));
    };
    return control.folders.length > 0 && h('fieldset', { class: 'stack bare' }, h('legend', null, t('assistant.file.folders')), control.folders.map(box));
  };

  const note = (rule: FileRule, keep: (change: Partial<FileRule>) => void) => {
    // The change event comes when the field is left or Enter is pressed, so a drawing caused by
    // saving does not interrupt the typing.
    const input = h('input', { class: 'input', maxLength: 300, value: rule.note, onchange: () => keep({ note: input.value }) });
    return h('label', { class: 'field' }, h('span', null, t('assistant.file.note')), input, h('small', null, t('assistant.file.note.hint')));
  };

  control.on('change', draw);
  draw();
  return draw;
}
