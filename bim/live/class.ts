/// A class. The teacher's session hands everybody a copy of the model, and each pupil shares theirs with the teacher
/// alone: what they tell of it in the class is the way to it, with a small picture. So a pupil's work is read by the
/// teacher and by nobody else, and the teacher looks into it in a window of its own, beside their model.

import type { HalvynContext } from '../core/state';
import { inviteLink } from './invite';
import { bytesOf, plain, recordOf, whole } from './messages';
import type { RelayAddress, Together } from './together';

export interface Pupil {
  c: number;
  name: string;
  steps: number; // so far
  picture: string; // address, or empty
  link: string; // into their copy, or empty as long as they have none
}

const PICTURE = { w: 192, h: 120 }; // px
const LARGEST = 32_768; // bytes of a picture
const EVERY = 4000; // ms between two

/// Who is in the teacher's class.
export function pupilsOf({ client, people, link }: Together, relay: Pick<RelayAddress, 'base'> = { base: new URL(link).origin }): Pupil[] {
  const teacher = client.peers.get(client.c)?.name ?? '';
  return people
    .filter(({ c }) => c !== client.c)
    .map(({ c, name }) => {
      const { room, secret, steps, img } = recordOf(client.presence.get(c));
      const known = /^[0-9A-Z]{8}$/.test(String(room)) && /^[\w-]{22,43}$/.test(String(secret));
      return { c, name, steps: whole(steps), picture: pictureOf(bytesOf(img)), link: known ? inviteLink(relay.base, String(room), String(secret), teacher) : '' };
    })
    .sort((a, b) => a.name.localeCompare(b.name) || a.c - b.c);
}

const pictureOf = (bytes: Uint8Array): string => (bytes.length && bytes.length <= LARGEST ? `data:image/webp;base64,${btoa(String.fromCharCode(...bytes))}` : '');

/// Tells the teacher of the own copy, as long as the class goes on.
export function tellTeacher(app: HalvynContext, lesson: Together, copy: Together): void {
  const [, room, secret] = /live=(\w+).*#(.+)$/.exec(copy.link) ?? [];
  let told = '';
  const tell = async () => {
    if (lesson.client.status === 'ended' || copy.client.status === 'ended') return clearInterval(timer);
    const { editor } = app.ST;
    const state = `${editor?.revision} ${app.stage.used}`;
    if (!editor || state === told || lesson.client.status !== 'live') return;
    told = state;
    lesson.client.setPresence({ room: plain(room), secret: plain(secret), steps: editor.changes.length, img: await takePicture(app) });
  };
  const timer = setInterval(() => void tell(), EVERY);
  void tell();
}

/// The pane that the person works in, made small.
async function takePicture({ stage, ST }: HalvynContext): Promise<Uint8Array | null> {
  const plan = stage.layout !== '3d' && stage.used === 'plan' ? ST.modelUi?.kit.pv.canvas : null;
  const from = plan ?? ST.viewer.canvas;
  if (from.width < 8 || from.height < 8) return null;
  if (!plan) ST.viewer.draw(); // what a 3D canvas shows is gone when the frame is over
  const canvas = Object.assign(document.createElement('canvas'), { width: PICTURE.w, height: PICTURE.h });
  const scale = Math.max(PICTURE.w / from.width, PICTURE.h / from.height);
  const [w, h] = [from.width * scale, from.height * scale];
  canvas.getContext('2d')!.drawImage(from, (PICTURE.w - w) / 2, (PICTURE.h - h) / 2, w, h);
  const blob = await new Promise<Blob | null>((done) => canvas.toBlob(done, 'image/webp', 0.6));
  return blob && blob.size <= LARGEST ? new Uint8Array(await blob.arrayBuffer()) : null;
}
