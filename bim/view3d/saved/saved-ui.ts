/// The Saved views palette: cameras to come back to, tours through them, and walks with their narration.

import { dispose, type Dispose } from '../../../base/dispose';
import { openDialog } from '../../../shell/dialogs/dialog';
import { menu } from '../../../shell/dialogs/menu';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { askText } from '../../core/ask-ui';
import { NAME } from '../../write/rows';
import { ModelWriter } from '../../write/writer';
import { modelFrame } from './model-frame';
import { cleanNarration, cuesOf, LANG_RE, narrationText } from './narration';
import { createNarrator } from './narrator';
import { createPlayer, type Player } from './player';
import { readSaved, writeSaved, type Kept, type Saved } from './records';
import type { SavedView, Walk } from './walks';
import './saved.css';

/**
 * A symbol has to be named here before `button` and `row` accept it, since their type is drawn
 * from this list.
 */
const ICONS = iconNames('camera', 'camera-plus', 'dots', 'player-play', 'player-stop', 'player-record', 'volume', 'volume-off', 'walk');
type IconName = (typeof ICONS)[number];
const MUTE_KEY = 'halvyn.saved.muted';
const FLIGHT = 700; // ms to a view that was clicked
/**
 * Shared by every call without a model, so it must not be changed; lists are copied before
 * anything is added.
 */
const NOTHING: Saved = { views: [], walks: [] };

export interface SavedViews {
  player: Player;
  saveView(): Promise<void>;
  dispose: Dispose;
}

export function mountSavedViews(app: HalvynContext): SavedViews {
  const { ST, t } = app;
  const subtitle = h('p', { class: 'walk-subtitle', 'aria-live': 'polite', hidden: true });
  app.stage.view3d.append(subtitle);

  // The last reading, kept because `state` is asked at each rendering and by the player. The key
  // holds the model's tag as well as the revision, since two models can stand at the same number.
  let known: { revision: string; saved: Saved } | null = null;
  const state = (): Saved => {
    const entry = app.cur();
    if (!entry) return NOTHING;
    const revision = `${entry.tag} ${entry.editor.revision}`;
    if (known?.revision !== revision) known = { revision, saved: readSaved(new ModelWriter(entry.editor.W, entry.ifc.api, entry.ifc.mid)) };
    return known.saved;
  };
  const save = async (next: Saved, name: string, verb = 'views.verb.saved'): Promise<boolean> => {
    // Stays false when the edit doesn't get as far as the change, or `modelChange` throws, so
    // callers report success only for what was really made.
    let kept = false;
    await app.edit((editor) => {
      editor.modelChange(writeSaved(next), { label: name, verb: t(verb) });
      kept = true;
    });
    return kept;
  };

  let muted = read();
  const narrator = createNarrator({
    subtitle(text) {
      subtitle.textContent = text;
      subtitle.hidden = !text;
    },
    // Asked anew for each cue, so the switch also holds for a walk that is already playing.
    muted: () => muted,
  });
  const player = createPlayer({
    viewer: () => ST.viewer,
    // Needs an open model. It is worked out at each call, so a model that was moved meanwhile is
    // met where it stands now.
    frameC: () => modelFrame(ST.viewer, app.cur()!),
    status: (...told) => app.status(...told),
    t,
    narrator,
    // Only the walk tool is put away; any other tool in hand stays.
    stopWalk: () => app.tool?.id === 'walk' && app.take(null),
    state,
    save,
    changed: () => {
      render();
      ST.workspace?.refresh();
    },
  });

  const saveView = async () => {
    const { views, walks } = state();
    const taken = new Set(views.map((view) => view.name));
    // Starts after the number of views and goes on while the name is taken: with three views, one
    // of them already named with 4, the new one gets 5. The text has to contain `n`, or this
    // wouldn't end.
    let n = views.length + 1;
    while (taken.has(t('views.default', { n }))) n++;
    const name = t('views.default', { n });
    if (await save({ views: [...views, { ...player.capture(), name }], walks }, name)) app.status(t('views.kept', { name }), false, true);
  };

  // ---- the list

  const button = (name: IconName, label: string, run: () => unknown, pressed?: boolean) =>
    h('button', { type: 'button', class: 'icon-button small', 'aria-label': label, 'data-tip': label, 'aria-pressed': pressed === undefined ? null : String(pressed), onclick: run }, icon(name, 'small'));
  const element = h('div', { class: 'saved-views' });
  const actions = h('div', { class: 'saved-actions' });

  /// What the person can do with one record; `kind` is the list it stands in.
  const more = <K extends keyof Saved>(event: MouseEvent, kind: K, item: Saved[K][number]) => {
    const saved = state();
    const list = saved[kind] as Kept<SavedView | Walk>[];
    // Found by id, since the item in the row may come from an earlier reading than this list.
    const at = list.findIndex(({ id }) => id === item.id);
    // The other list goes along unchanged, because `writeSaved` removes every record that it isn't
    // given.
    const change = (items: Kept<SavedView | Walk>[], verb = 'views.verb.changed') => save({ ...saved, [kind]: items }, item.name, verb);
    // The place counts after the item was taken out: C of A, B, C moved to 1 leaves A, B and gives
    // A, C, B.
    const moved = (to: number) => list.toSpliced(at, 1).toSpliced(to, 0, item);
    // Updating a view lays the captured camera over the old record; a capture has neither id nor
    // name, so both stay. Moves that would lead out of the list aren't offered.
    menu(event.currentTarget as Element, item.name, [
      ...(kind === 'views'
        ? [{ label: t('views.update'), action: () => change(list.with(at, { ...item, ...player.capture() } as Kept<SavedView>)) }]
        : [{ label: t('views.say'), action: () => narrate(item as Kept<Walk>, (walk) => change(list.with(at, walk))) }]),
      { label: t('views.rename'), action: () => rename(item.name, (name) => change(list.with(at, { ...item, name }))) },
      ...(at > 0 ? [{ label: t('views.earlier'), action: () => change(moved(at - 1)) }] : []),
      ...(at < list.length - 1 ? [{ label: t('views.later'), action: () => change(moved(at + 1)) }] : []),
      { label: t('views.delete'), line: true, action: () => change(list.toSpliced(at, 1), 'views.verb.deleted') },
    ]);
  };
  const rename = (value: string, take: (name: string) => unknown) =>
    askText({
      title: t('views.rename'), label: t('views.name'), value, longest: NAME, cancel: t('views.cancel'), yes: t('views.ok'),
      // An empty name gives back a message instead of being taken.
      take: (name) => (name ? void take(name) : t('views.name.missing')),
    });
  const narrate = (walk: Kept<Walk>, take: (walk: Kept<Walk>) => unknown) => {
    const text = h('textarea', { class: 'input', rows: 8, spellcheck: true, autofocus: true });
    text.value = narrationText(walk.narration);
    // Only a walk without narration starts with the page's language; one that was saved with an
    // empty language keeps it empty.
    const lang = h('input', { class: 'input', value: walk.narration?.lang ?? document.documentElement.lang, maxLength: 35 });
    const error = h('p', { class: 'bad', role: 'alert' });
    openDialog({
      title: t('views.say'),
      content: h('div', { class: 'stack' }, h('label', { class: 'field' }, h('span', null, t('views.say.text')), text), h('label', { class: 'field' }, h('span', null, t('views.say.lang')), lang), error),
      buttons: [{ id: '', label: t('views.cancel') }, { id: 'yes', label: t('views.ok') }],
      accept(button) {
        // The cancel button has an empty id, so it closes the dialog without a change.
        if (!button) return true;
        const cues = cuesOf(text.value);
        const tag = lang.value.trim();
        // The first problem is shown: a line without a time before a wrong language. An empty
        // language is allowed. With an error the answer is false and the text isn't taken.
        error.textContent = 'bad' in cues ? t('views.say.bad', { line: cues.bad }) : tag && !LANG_RE.test(tag) ? t('views.say.badlang') : '';
        if (error.textContent) return false;
        // Emptying the text removes the narration: no cues give null, then undefined, and
        // `writeSaved` leaves the field out.
        take({ ...walk, narration: cleanNarration({ lang: tag, cues }) ?? undefined });
        return true;
      },
    });
  };

  const row = (name: string, symbol: IconName, note: string, label: string, run: () => unknown, options: (event: MouseEvent) => void) =>
    h(
      'div',
      { class: 'item' },
      h('button', { type: 'button', class: 'name', 'aria-label': label, onclick: run }, icon(symbol), h('span', { title: name }, name), h('em', null, note)),
      h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('views.more', { name }), 'data-tip': t('views.more', { name }), onclick: options }, icon('dots', 'small')),
    );

  // The camera's moves can't be followed in the plan alone, so the 3D view is put beside it; other
  // layouts stay.
  const bring3d = () => app.stage.layout === 'plan' && app.stage.show('split');
  const tour = () => {
    // Any play ends here, a walk too; a tour starts only at the next press.
    if (player.play) return player.stop();
    bring3d();
    void player.playViews();
  };
  const show = (view: SavedView) => {
    // Stopped before the flight, which then waits until a replay has given back the camera.
    player.stop();
    if (app.tool?.id === 'walk') app.take(null);
    bring3d();
    void player.goTo(view, FLIGHT);
  };

  function render(): void {
    const { views, walks } = state();
    const { play, recording } = player;
    const open = !!app.cur();
    // Compared by id, as each edit makes new objects for the same walks while the player still
    // holds the old one.
    const playing = (walk: Kept<Walk>) => !!play?.walk && (play.walk as Kept<Walk>).id === walk.id;
    const viewRows = views.map((view) => row(view.name, 'camera', '', view.name, () => show(view), (event) => more(event, 'views', view)));
    const walkRows = walks.map((walk) => {
      const run = () => {
        if (playing(walk)) return player.stop();
        bring3d();
        void player.playWalk(walk);
      };
      return row(walk.name, playing(walk) ? 'player-stop' : 'walk', length(walk), t(playing(walk) ? 'views.stop' : 'views.play', { name: walk.name }), run, (event) => more(event, 'walks', walk));
    });
    // Without a model there are no buttons, since capturing and playing need its frame.
    actions.replaceChildren(
      ...(open
        ? [
            play ? button('player-stop', t('views.stop'), player.stop) : button('player-play', t('views.tour'), tour),
            button('player-record', t(recording ? 'views.record.stop' : 'views.record'), () => void player.toggleRecord(), recording),
            button('camera-plus', t('views.save'), () => void saveView()),
          ]
        : []),
    );
    // The hint shows only when both lists are empty, and says whether there are no views yet or no
    // model is open.
    element.replaceChildren(
      ...(views.length + walks.length ? [] : [h('div', { class: 'empty' }, icon('camera'), h('p', null, t(open ? 'views.empty' : 'app.why.nomodel')))]),
      ...viewRows,
      ...(walks.length ? [h('div', { class: 'caption' }, h('span', null, t('views.group.walks')), button(muted ? 'volume-off' : 'volume', t('views.mute'), mute, !muted)), ...walkRows] : []),
    );
  }
  function mute(): void {
    muted = !muted;
    keep(muted);
    // Silences the sentence being spoken at once. Switching the sound on again doesn't repeat it:
    // speech returns with the next cue.
    if (muted) globalThis.speechSynthesis?.cancel();
    render();
  }

  // The reason why a command can't be used; an empty text means that it can.
  const none = () => (app.cur() ? '' : t('app.why.nomodel'));
  app.palettes.add({ id: 'savedviews', label: 'views.title', icon: 'camera', side: 'left', with: 'views', element, actions: [actions] });
  // Everything added to the app is gathered here, so that one call takes it away again. Taking up
  // the walk tool stops a play, as both would move the camera.
  const parts = dispose(
    app.commands.add({ id: 'views.save', label: 'views.save', icon: 'camera-plus', why: none, run: saveView }),
    app.commands.add({ id: 'views.tour', label: 'views.tour', icon: 'player-play', why: none, pressed: () => !!player.play && !player.play.walk, run: tour }),
    app.commands.add({ id: 'views.record', label: 'views.record', icon: 'player-record', why: () => none() || (ST.viewer.walking || player.recording ? '' : t('views.walk.first')), pressed: () => player.recording, run: () => void player.toggleRecord() }),
    ...['views.record', 'views.save', 'views.tour'].map((id) => app.ribbon.add({ id, group: 'walk' })),
    app.on('active', () => {
      // Views and walks are in the coordinates of their own model, so nothing may play on when
      // another becomes active.
      player.stop();
      render();
    }),
    app.on('edit', render),
    app.on('tool', (tool) => tool?.id === 'walk' && player.stop()),
    () => subtitle.remove(),
  );
  // The first filling; afterwards edits, a change of model, the player and the mute button call
  // it.
  render();
  return { player, saveView, dispose: parts };
}

function length({ pts }: Walk): string {
  // Rounded before it is split, so 59.7 s reads 1:00 and not 0:60; 125.4 s reads 2:05.
  const seconds = Math.round(pts[pts.length - 1].t);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

function read(): boolean {
  try {
    return localStorage.getItem(MUTE_KEY) === 'yes';
  } catch {
    // The browser may refuse access to its storage; then the cues are spoken, as they are when
    // nothing was stored.
    return false;
  }
}

function keep(muted: boolean): void {
  try {
    localStorage.setItem(MUTE_KEY, muted ? 'yes' : 'no');
  } catch {
    // then it holds for this page
  }
}
