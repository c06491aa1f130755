/// The Issues panel: what others found, from a BCF file. Each issue brings back the view in which it was seen.

import { dispose, type Dispose } from '../../../base/dispose';
import { Vector3 } from 'three';
import type { BcfTopic, BcfViewpoint } from '../../../formats/bcf/bcf';
import { readBcf } from '../../../formats/bcf/read';
import { icon, iconNames } from '../../../shell/icons/icon';
import { h } from '../../../shell/look/h';
import type { HalvynContext } from '../../core/state';
import { wordsOf } from '../../core/words-of';
import { writerOf } from '../../core/writer-of';
import { fromIfcDir, fromIfcPoint, modelFrame } from '../../view3d/saved/model-frame';
import './issues.css';

const [openIcon, showIcon, noneIcon] = iconNames('folder-open', 'eye', 'message');
const MOST = 300; // drawn
const REACH = 5; // m to what the camera turns about, when no element says it better

export interface IssuesPanel {
  element: HTMLElement;
  actions: HTMLElement[];
  dispose: Dispose;
}

export function createIssuesPanel(app: HalvynContext): IssuesPanel {
  const { t } = app;
  const pictures: string[] = []; // object URLs
  const forget = () => pictures.splice(0).forEach((url) => URL.revokeObjectURL(url));

  /// The elements of a view in whatever model they are.
  const keysOf = (guids: readonly string[]): number[] =>
    app.models.flatMap((entry) => {
      const w = writerOf(entry);
      return guids.flatMap((guid) => {
        const id = w.productByGuid(guid);
        return id === null ? [] : [entry.model.keyBase + id];
      });
    });
  const look = ({ camera }: BcfViewpoint, at: Vector3 | null): boolean => {
    const entry = app.cur();
    if (!camera || !entry) return false;
    const { viewer } = app.ST;
    const frame = modelFrame(viewer, entry);
    const eye = new Vector3(...fromIfcPoint(frame, camera.viewPoint));
    const way = new Vector3(...fromIfcDir(frame, camera.direction));
    viewer.camera.position.copy(eye);
    viewer.controls.target.copy(eye).addScaledVector(way, Math.max(REACH, at ? at.sub(eye).dot(way) : 0));
    viewer.controls.update();
    viewer.render();
    return true;
  };
  const show = ({ viewpoints: [view] }: BcfTopic) => {
    const keys = view ? keysOf(view.selection) : [];
    app.ST.modelUi?.ensure3d();
    app.select(keys, { frame: !view?.camera });
    const box = app.ST.viewer.keyBoundsMap(keys).values().next().value;
    const seen = view && look(view, box ? new Vector3(...box.min).add(new Vector3(...box.max)).multiplyScalar(0.5) : null);
    if (!seen && !keys.length) app.status(t('issues.noview'), true);
    else app.status(t('issues.shown', { n: keys.length }));
  };

  const dated = (text: string) => (Number.isNaN(Date.parse(text)) ? '' : new Date(text).toLocaleDateString());
  const said = (author: string, date: string) => [author, dated(date)].filter(Boolean).join(', ');
  const picture = (snapshot: Uint8Array, title: string) => {
    const url = URL.createObjectURL(new Blob([snapshot.slice()], { type: snapshot[0] === 0xff ? 'image/jpeg' : 'image/png' }));
    pictures.push(url);
    return h('img', { src: url, alt: t('issues.picture', { title }), loading: 'lazy' });
  };
  const card = (topic: BcfTopic) => {
    const { title, status, description, author, created, comments, viewpoints } = topic;
    const name = title || t('issues.untitled');
    const snapshot = viewpoints.find((view) => view.snapshot)?.snapshot;
    return h(
      'li',
      null,
      h('div', { class: 'line' }, h('b', null, name), status && h('span', { class: 'badge' }, status)),
      said(author, created) && h('small', { class: 'muted' }, said(author, created)),
      snapshot && picture(snapshot, name),
      description && h('p', null, description),
      comments.map((comment) => h('p', null, h('small', { class: 'muted' }, `${said(comment.author, comment.date)}: `), comment.text)),
      h('button', { type: 'button', class: 'button small', onclick: () => show(topic) }, icon(showIcon, 'small'), t('issues.show')),
    );
  };
  const list = h('ul', { hidden: true });
  const empty = h('div', { class: 'empty' }, icon(noneIcon), h('p', null, t('issues.empty')));
  const element = h('div', { class: 'issues' }, list, empty);

  const open = async () => {
    const [file] = await app.host.openFile([{ description: t('issues.files'), extensions: ['.bcf', '.bcfzip'] }], false);
    if (!file) return;
    try {
      const { topics, notes } = await readBcf(await file.bytes());
      forget();
      list.replaceChildren(...topics.slice(0, MOST).map(card));
      list.setAttribute('aria-label', t('issues.list', { file: file.name }));
      list.hidden = !topics.length;
      empty.hidden = topics.length > 0;
      for (const note of notes) console.warn('[issues]', note);
      app.status([t('issues.read', { n: topics.length }), notes.length ? t('issues.notes', { n: notes.length }) : ''].filter(Boolean).join(' '), notes.length > 0, true);
    } catch (error) {
      app.status(t('issues.unreadable', { why: wordsOf(error) }), true);
    }
  };
  const button = h('button', { type: 'button', class: 'icon-button small', 'aria-label': t('issues.open'), 'data-tip': t('issues.open'), onclick: () => void open() }, icon(openIcon, 'small'));
  empty.append(h('button', { type: 'button', class: 'button', onclick: () => void open() }, icon(openIcon, 'small'), t('issues.open')));
  return { element, actions: [button], dispose: dispose(forget) };
}
