/// The dialog in which people share a model, invite others and see who is there, and what the status bar says of it.

import { dispose, type Dispose } from '../../base/dispose';
import { ask, openDialog, type Dialog } from '../../shell/dialogs/dialog';
import { menu } from '../../shell/dialogs/menu';
import { icon, iconNames } from '../../shell/icons/icon';
import { h } from '../../shell/look/h';
import type { HalvynContext } from '../core/state';
import { pupilsOf, tellTeacher } from './class';
import type { Refused } from './client';
import { asksForCode, codeInvite, type Invite, pageInvite } from './invite';
import type { Peer } from './messages';
import { initials, personColour } from './people';
import { type Presences, showPresences } from './presence-ui';
import { join, type JoinOptions, type Kind, relayAt, type RelayAddress, share, type Together } from './together';
import './live.css';

const [copyIcon, removeIcon, eyeIcon, stopIcon, usersIcon] = iconNames('copy', 'x', 'eye', 'eye-off', 'users');
/**
 * The key under which named() keeps the last name typed, so that nameField() can offer it in the
 * start and the join dialog alike. Under another key, names kept so far would not be found.
 */
const NAME = 'orvane.name';
const RELAY = 'halvyn.live.relay';

/**
 * The session whose bar this window shows, or null. begin() sets it and its follow() clears it
 * when the client has ended, after which openTogether() offers to start a new one. For a pupil it
 * is the own copy; the class itself is in `lesson`.
 */
let session: Together | null = null;
export const running = (): Together | null => session;

export const badge = ({ c, name }: Pick<Peer, 'c' | 'name'>): HTMLElement => {
  const element = h('span', { class: 'live-person', 'aria-hidden': 'true' }, initials(name));
  element.style.setProperty('--person', personColour(c));
  return element;
};

/// Shares the model, or shows the session that runs.
export function openTogether(app: HalvynContext): void {
  if (session) showSession(app, session);
  else showStart(app);
}

// ---- starting

function nameField(app: HalvynContext): HTMLInputElement {
  return h('input', { class: 'input', type: 'text', value: localStorage.getItem(NAME) ?? '', maxLength: 60, autocomplete: 'name', 'aria-label': app.t('live.name') });
}

const labelled = (label: string, ...content: Parameters<typeof h>[2][]) => h('label', { class: 'stack' }, h('span', null, label), ...content);

/// The name as typed, or null after saying that there is none.
function named(app: HalvynContext, field: HTMLInputElement, problem: HTMLElement): string | null {
  // Spaces alone count as no name. A failed try writes nothing, so the name kept from an earlier
  // time survives it.
  const name = field.value.trim();
  if (name) localStorage.setItem(NAME, name);
  else {
    problem.textContent = app.t('live.name.none');
    field.focus();
  }
  return name || null;
}

function showStart(app: HalvynContext): void {
  const { t, host } = app;
  const name = nameField(app);
  // Where the desktop can serve the relay itself, an empty field is a valid answer and stays the
  // default. Elsewhere relayFor() gives null for an empty field, so the origin of the page is
  // filled in.
  const canServe = !!host.desktop?.liveRelay;
  const relay = h('input', { class: 'input', type: 'text', value: localStorage.getItem(RELAY) ?? (canServe ? '' : location.origin), placeholder: canServe ? t('live.relay.here') : '', spellcheck: false, 'aria-label': t('live.relay') });
  const copies = h('input', { type: 'checkbox' });
  const problem = h('p', { class: 'live-problem', role: 'alert' });
  // Gives false after writing the problem into the dialog. The name is checked first, so the
  // desktop is not asked for its relay before there is one.
  const start = async (): Promise<boolean> => {
    problem.textContent = '';
    const own = named(app, name, problem);
    if (!own) return false;
    const at = await relayFor(app, relay.value.trim());
    if (!at) {
      problem.textContent = t('live.relay.bad');
      relay.focus();
      return false;
    }
    // Kept as typed, not as resolved: an empty entry stays empty, and the desktop is asked again
    // next time, when its address or port may be another.
    localStorage.setItem(RELAY, relay.value.trim());
    // share() takes the model that is active at this moment, so one has to be open. begin() sets
    // `session` before the dialog closes, which the line after the dialog relies on to show the
    // link at once.
    begin(app, share(app, at, options(app, own, copies.checked ? 'class' : 'shared')));
    return true;
  };
  const dialog = openDialog({
    title: t('live.title'),
    content: h('div', { class: 'stack' }, h('p', null, t('live.about')), labelled(t('live.name'), name), labelled(t('live.relay'), relay), h('p', { class: 'muted' }, t('live.relay.about')), h('label', { class: 'line' }, copies, h('span', null, t('live.class.start'))), problem),
    buttons: [{ id: 'start', label: t('live.start') }],
    accept: start,
  });
  void dialog.closed.then((answer) => answer && session && showSession(app, session));
}

/**
 * What is typed goes before the desktop's own relay. For the latter, `base` ends up in the invite
 * link and so takes the first address by which others may reach this machine, while `socket` is
 * used by this window alone and can stay on the machine. Without any address both are local.
 */
async function relayFor({ host }: HalvynContext, typed: string): Promise<RelayAddress | null> {
  if (typed) return relayAt(typed);
  const here = await host.desktop?.liveRelay?.();
  if (!here) return null;
  const [address = '127.0.0.1'] = here.addresses;
  return { base: `http://${address}:${here.port}`, socket: `ws://127.0.0.1:${here.port}` };
}

/**
 * A `kind` left undefined falls back to 'shared' where the options are taken apart.
 */
const options = (app: HalvynContext, name: string, kind?: Kind): JoinOptions => ({ name, kind, refused: (refusal) => tellRefusal(app, refusal) });

/**
 * The reasons that have a text of their own under `live.refused.`; others get the text for
 * 'other'. A new reason needs both an entry here and a text.
 */
const REASONS = ['held', 'changed', 'deleted', 'invalid', 'flood', 'role'];

function tellRefusal({ t, status }: HalvynContext, { reason, byName, label }: Refused): void {
  const key = REASONS.includes(reason) ? reason : 'other';
  status(t(`live.refused.${key}`, { name: byName || t('live.someone'), what: label || t('live.step') }), true);
}

const ENDS = ['left', 'over', 'removed', 'wrong-code', 'nobody', 'full', 'version', 'stale'];

/**
 * Makes a session the one of this window and keeps bar, presences and messages in step with it
 * until it ends. It also takes a session that has ended already: then it does no more than tell
 * the reason and tidy up.
 */
function begin(app: HalvynContext, started: Together): void {
  const { t } = app;
  session = started;
  let presences: Presences | null = null;
  // The presences are made later, once the client is live, so the bar gets a function that looks
  // them up when it is clicked.
  const bar = createBar(app, started, () => presences);
  let hosts = !!started.hosting;
  // Who was here at the last look, by `c`. The name is kept too, because someone who has gone is
  // no longer in `people` to be asked for it.
  const here = new Map<number, string>();
  const helping = new Set<number>();
  const follow = () => {
    const { client, people } = started;
    // Whoever is there at the first look is taken in silently. With 1, 2 and 3 found at first,
    // nobody is announced; when 4 appears at the next look, 4 alone is.
    const first = !here.size;
    for (const { c, name, role } of people) {
      if (!first && !here.has(c) && started.kind !== 'copy') app.status(t('live.came', { name }), false, true);
      // In a pupil's copy another editor is the teacher helping. `helping` makes this one message
      // for each spell: viewer, editor, editor, viewer, editor gives two.
      if (started.kind === 'copy' && c !== client.c && role === 'editor' && !helping.has(c)) app.status(t('live.class.helped', { name }), false, true);
      if (role === 'editor') helping.add(c);
      else helping.delete(c);
      here.set(c, name);
    }
    for (const [c, name] of here) {
      if (people.some((each) => each.c === c)) continue;
      here.delete(c);
      // While the own connection is down, people are dropped from `here` without a word, since
      // their absence may say nothing about them.
      if (client.status === 'live' && started.kind !== 'copy') app.status(t('live.went', { name }));
    }
    // the one who held it is gone
    if (!hosts && started.hosting && client.status === 'live' && people.every(({ c, role }) => c === client.c || role !== 'host')) {
      hosts = true;
      app.status(t('live.handover.here'), false, true);
    }
    // In a class each pupil works on a copy, so there is no common model in which to show the
    // others. The presences are made once: the assignment in the argument runs before helperBar(),
    // and `??=` then leaves them as they are.
    if (client.status === 'live' && started.kind !== 'class') {
      if (!presences && client.helper) helperBar(app, started, (presences = showPresences(app, started)));
      presences ??= showPresences(app, started);
    }
    if (client.status !== 'ended') return;
    // Stops listening and removes the bar first, so nothing below can bring follow() back for a
    // session that is over. The end of a copy is silent here because beginCopy() tells of the
    // class instead.
    off();
    presences?.stop();
    session = null;
    const reason = client.ended ?? '';
    if (started.kind !== 'copy') app.status(t(`live.ended.${ENDS.includes(reason) ? reason : 'other'}`), reason !== 'left');
    app.ST.workspace?.refresh();
  };
  const off = dispose(started.onChange(follow), bar);
  // A state reached before the listener was added would otherwise go unseen. It has to come after
  // `off` is set, because follow() calls it at once when the client has already ended.
  follow();
  app.ST.workspace?.refresh();
}

// ---- while it runs

function showSession(app: HalvynContext, shown: Together): void {
  const { t } = app;
  if (shown.kind === 'copy') return showCopy(app, shown);
  const { client, hosting, link } = shown;
  const address = h('input', { class: 'input live-link grow', type: 'text', readOnly: true, value: link, 'aria-label': t('live.link'), onfocus: () => address.select() });
  const copy = async () => {
    try {
      // On such a page `navigator.clipboard` may be missing altogether; then the call itself
      // throws, and the same catch handles it as when writing is refused.
      await navigator.clipboard.writeText(link);
    } catch {
      // a page that was not reached safely may not write there; the old way still works
      address.select();
      document.execCommand('copy');
    }
    app.status(t('live.link.copied'), false, true);
    copied.textContent = t('live.link.copied');
  };
  const copied = h('p', { class: 'muted', role: 'status' }, t(shown.kind === 'class' ? 'live.class.about' : 'live.link.about'));
  const spoken = h('p');
  const state = h('p', { class: 'live-problem', role: 'alert' });
  const list = h('ul', { class: 'live-people' });
  // Rebuilds everything that can change while the dialog is open. A lost or taken relay is told
  // before the client's own state, as the host may be live all the while and still be out of reach
  // for others.
  const draw = () => {
    const { people, relay } = shown;
    const lost = relay === 'lost' || relay === 'taken';
    spoken.hidden = !shown.code;
    // A space after the third character makes the code easier to read out: "abcdef" is shown as
    // "abc def".
    spoken.replaceChildren(t('live.code', { address: `${new URL(link).host}/?live` }), ' ', h('b', { class: 'live-link' }, shown.code.replace(/^(.{3})/, '$1 ')));
    state.hidden = !lost && client.status === 'live';
    state.textContent = lost ? t('live.relay.none', { address: new URL(link).host }) : client.status === 'live' || client.status === 'ended' ? '' : t(`live.state.${client.status}`);
    // Empty outside a class, so that `pupil` is undefined below and its picture, steps and link
    // drop out.
    const pupils = new Map(shown.kind === 'class' ? pupilsOf(shown).map((pupil) => [pupil.c, pupil]) : []);
    list.replaceChildren(
      ...people.map((peer) => {
        const pupil = pupils.get(peer.c);
        const changes = shown.kind === 'shared' ? shown.changedBy(peer.c) : [];
        const own = peer.c === client.c;
        const away = t('live.remove', { name: peer.name });
        return h(
          'li',
          null,
          pupil?.picture ? h('img', { class: 'live-picture', src: pupil.picture, alt: '' }) : badge(peer),
          h('span', { class: 'grow' }, own ? t('live.you', { name: peer.name }) : peer.name),
          peer.role === 'host' && h('span', { class: 'muted' }, t(shown.kind === 'class' ? 'live.teacher' : 'live.host')),
          changes.length > 0 &&
            h('button', { type: 'button', class: 'button small quiet', 'data-tip': t('live.changes.tip'), onclick: () => (dialog.close(), app.select(changes, { frame: true })) }, t('live.changes', { n: changes.length })),
          pupil && h('span', { class: 'muted' }, t('live.class.steps', { n: pupil.steps })),
          pupil?.link && h('a', { class: 'button small', href: pupil.link, target: '_blank', rel: 'noopener' }, t('live.class.look')),
          hosting && !own && h('button', { type: 'button', class: 'icon-button', 'aria-label': away, 'data-tip': away, onclick: () => hosting.remove(peer.c) }, icon(removeIcon, 'small')),
        );
      }),
      ...(people.length < 2 ? [h('li', { class: 'muted' }, t('live.alone'))] : []),
    );
    if (client.status === 'ended') dialog.close();
  };
  const dialog: Dialog = openDialog({
    title: t('live.title'),
    content: h(
      'div',
      { class: 'stack' },
      labelled(t('live.link'), h('div', { class: 'line' }, address, h('button', { type: 'button', class: 'button', onclick: () => void copy() }, icon(copyIcon, 'small'), t('live.link.copy')))),
      copied,
      spoken,
      h('h3', null, t('live.people')),
      list,
      state,
    ),
    buttons: [
      { id: 'leave', label: t(hosting ? 'live.end' : 'live.leave'), kind: 'danger' },
      { id: 'close', label: t('shell.close') },
    ],
  });
  const off = shown.onChange(draw);
  // Runs after the dialog exists, because draw() closes it when the session has ended.
  draw();
  void dialog.closed.then(async (answer) => {
    off();
    if (answer !== 'leave') return;
    const others = hosting && shown.people.length > 1;
    const choices = [{ id: 'no', label: t('shell.cancel') }, ...(shown.kind === 'shared' ? [{ id: 'over', label: t('live.handover') }] : []), { id: 'yes', label: t('live.end'), kind: 'danger' as const }];
    // A guest, or a host who is alone, leaves without a second question. A host with others there
    // may cancel, end it for all or, with a shared model, hand it over. Closing the question
    // without a choice leaves the session running.
    const sure = others ? await ask(t('live.end'), t('live.end.ask'), choices) : 'yes';
    // When it succeeds, handOver() has already finished this window's client, so leave() is not
    // needed. When nobody can take it, the session simply goes on here.
    if (sure === 'over' && !(await shown.handOver())) app.status(t('live.handover.none'), true);
    if (sure === 'yes') shown.leave();
  });
}

/// A pupil works on a copy of their own.
function showCopy({ t }: HalvynContext, { client }: Together): void {
  // Peer 1 of the class is taken for the teacher. The name is empty once the class is over, as
  // `lesson` is null then.
  const teacher = lesson?.client.peers.get(1)?.name ?? '';
  void openDialog({
    title: t('live.class.title', { name: teacher }),
    content: h('p', null, t('live.class.own', { name: teacher })),
    buttons: [{ id: 'leave', label: t('live.class.leave'), kind: 'danger' }, { id: 'close', label: t('shell.close') }],
    size: 'small',
  }).closed.then((answer) => {
    if (answer !== 'leave') return;
    // Leaving the class makes the listener in beginCopy() leave the copy as well. The next line is
    // for a copy that is still running, for example because `lesson` was already null.
    lesson?.leave();
    if (!client.ended) session?.leave();
  });
}

/// The class that this window is a pupil of.
let lesson: Together | null = null;

/// Shares the own copy with the teacher, and with nobody else.
function beginCopy(app: HalvynContext, joined: Together, name: string): void {
  lesson = joined;
  // share() takes the active model, so that of the class has to be open by now; joinFromPage()
  // waits for the client to be live before it comes here. The copy goes through the relay of the
  // class, and the origin of a parsed link can be parsed again, hence no null.
  const copy = share(app, relayAt(new URL(joined.link).origin)!, options(app, name, 'copy'));
  begin(app, copy);
  tellTeacher(app, joined, copy);
  app.status(app.t('live.class.own', { name: joined.client.peers.get(1)?.name ?? '' }), false, true);
  // The copy lives no longer than the class. `off()` comes first so that the end is handled once,
  // even if more changes follow.
  const off = joined.onChange(() => {
    if (joined.client.status !== 'ended') return;
    off();
    lesson = null;
    copy.leave();
    app.status(app.t('live.class.over'));
  });
}

/// For a teacher who looks into a pupil's copy: going along, and helping.
function helperBar(app: HalvynContext, shown: Together, presences: Presences): void {
  const { t } = app;
  const { client } = shown;
  const name = () => client.peers.get(1)?.name ?? '';
  // The button asks for the opposite of the present role. Its label changes in draw(), when the
  // role really has, and not on the click.
  const help = h('button', { type: 'button', class: 'button small', onclick: () => client.help(client.role === 'viewer') });
  const text = h('span');
  const bar = h('div', { class: 'live-helper', role: 'status' }, text, help);
  const draw = () => {
    const helps = client.role !== 'viewer';
    text.textContent = t(helps ? 'live.class.helping' : 'live.class.looking', { name: name() });
    help.textContent = t(helps ? 'live.class.stop' : 'live.class.help');
    if (client.status === 'ended') bar.remove();
  };
  shown.onChange(draw);
  draw();
  app.stage.element.append(bar);
  // This session is held by the pupil, who is peer 1 in it; the view goes along with them from the
  // start.
  presences.follow(1);
}

/// Who is there, at the end of the status bar.
function createBar(app: HalvynContext, shown: Together, presences: () => Presences | null): Dispose {
  const { t } = app;
  const choose = () => {
    // Without presences, as in a class, or with nobody else there, the list is empty and a click
    // opens the dialog instead of a menu.
    const now = presences();
    const others = now ? shown.people.filter(({ c }) => c !== shown.client.c) : [];
    if (!others.length) return openTogether(app);
    menu(bar, t('live.people'), [
      ...others.map(({ c, name }) => (c === now!.followed ? { label: t('live.follow.stop'), icon: stopIcon, action: () => now!.follow(0) } : { label: t('live.follow', { name }), icon: eyeIcon, action: () => now!.follow(c) })),
      { label: t('live.invite'), icon: usersIcon, line: true, action: () => openTogether(app) },
    ]);
  };
  const bar = h('button', { type: 'button', class: 'live-bar', 'aria-haspopup': 'menu', onclick: choose });
  const draw = () => {
    const { people, client } = shown;
    const lost = client.status !== 'live' || shown.relay === 'lost' || shown.relay === 'taken';
    // Trouble with the relay marks the bar by its class alone: the count stays, because those
    // already listed are still meaningful while the client is live.
    const said = client.status === 'live' || client.status === 'ended' ? t('live.count', { n: people.length }) : t(`live.state.${client.status}`);
    bar.classList.toggle('lost', lost);
    bar.ariaLabel = bar.dataset.tip = said;
    bar.replaceChildren(...people.map(badge));
  };
  // after joining, the workspace comes with the model
  const place = () => app.ST.workspace?.context.places.status.after(bar);
  place();
  draw();
  return dispose(
    shown.onChange(() => {
      // The bar is put in place again when there was no workspace to hold it before, or when it
      // has been taken out of the page since.
      if (!bar.isConnected) place();
      draw();
    }),
    () => bar.remove(),
  );
}

// ---- joining by link

/// Joins the session that the page was opened for. Completes when its model is open, or when there is none.
export async function joinFromPage(app: HalvynContext): Promise<void> {
  const { t } = app;
  // a page of the office network counts as less safe than one of this machine, and lacks this
  crypto.randomUUID ??= () => {
    // Sixteen random bytes give 32 hex digits, cut into 8, 4, 4, 4 and 12. The digits at 12 and 16
    // are replaced by the "4" and the "a" that mark a random UUID, which leaves 120 random bits.
    const digits = Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
    return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-4${digits.slice(13, 16)}-a${digits.slice(17, 20)}-${digits.slice(20)}`;
  };
  const asked = asksForCode(location);
  const linked = pageInvite(window);
  if (!linked && !asked) return app.status(t('live.join.bad'), true);
  // An invite that already says who comes needs no dialog.
  const answer = linked?.as ? { own: linked.as, invite: linked } : await askWho(app, linked);
  if (!answer) return;
  const { own, invite } = answer;
  const { busy } = await import('../../shell/busy/busy');
  await busy({ title: t('live.joining'), sound: false, cancel: true }, async ({ signal, progress }) => {
    const joined = join(app, invite, options(app, own));
    // Cancelling ends the client as 'left', which also completes the promise below and so closes
    // the card.
    signal.addEventListener('abort', () => joined.leave());
    const { client } = joined;
    let begun = false;
    // Runs at each change but acts once, when the outcome is known. A failed join goes through
    // begin() too, which tells the reason and clears up; one that the person cancelled does not.
    const start = () => {
      if (begun || (client.status !== 'live' && client.status !== 'ended')) return;
      begun = true;
      if (client.ended === 'left') return; // cancelled
      if (client.copy && client.status === 'live') beginCopy(app, joined, own);
      else begin(app, joined);
    };
    // Added before the listener that completes the wait. Listeners are called in the order they
    // were added, so the session has begun before the busy card goes.
    joined.onChange(start);
    client.on('receiving', (part) => (part < 1 ? progress(part, t('live.receiving')) : progress(null, ''))); // then it is opened, which has a card of its own
    await new Promise<void>((done) => {
      const off = joined.onChange(() => {
        if (client.status !== 'live' && client.status !== 'ended') return;
        off();
        done();
      });
    });
  });
}

/// Who comes, and with which code when the address has no invite in it.
async function askWho(app: HalvynContext, linked: Invite | null): Promise<{ own: string; invite: Invite } | null> {
  const { t } = app;
  const name = nameField(app);
  const code = h('input', { class: 'input live-link', type: 'text', maxLength: 20, autocomplete: 'off', spellcheck: false, 'aria-label': t('live.join.code') });
  const problem = h('p', { class: 'live-problem', role: 'alert' });
  // Reads the field afresh at each call: in accept() to check it, and once more after the dialog
  // has closed.
  const typed = () => linked ?? codeInvite(code.value, location);
  const answer = await openDialog({
    title: t('live.join.title'),
    content: h('div', { class: 'stack' }, h('p', null, t('live.join.text')), !linked && labelled(t('live.join.code'), code), labelled(t('live.name'), name), problem),
    buttons: [{ id: 'join', label: t('live.join.go') }],
    accept() {
      // The code is checked before the name. named() writes into the same paragraph, so one
      // problem stands there at a time, and no name is stored while the code is unusable.
      problem.textContent = typed() ? '' : t('live.join.nocode');
      return !!typed() && !!named(app, name, problem);
    },
    size: 'small',
  }).closed;
  const invite = answer && typed();
  return invite ? { own: name.value.trim(), invite } : null;
}
