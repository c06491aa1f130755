/// Writes robots as MJCF, the model format of the MuJoCo simulator.

import type { Joint, Mesh, Robot, Shape, Solid } from './robot';
import { esc } from './shared/xml';
import { IDENTITY, quatOfR, type Transform, type Vec } from './spatial';

export interface MjcfOptions {
  gravity?: Vec;
  meshdir?: string; // where the simulator finds the mesh files
}

export function writeMjcf(robot: Robot, { gravity = [0, 0, -9.81], meshdir }: MjcfOptions = {}): string {
  const meshes = meshNames(robot);
  const lines: string[] = [];
  const below = new Map<string, Joint[]>();
  // `order` keeps joints with the same parent in their given order. Bodies are then nested depth
  // first, so the simulator's coordinates can follow each other differently than `robot.names`;
  // match them by joint name.
  for (const joint of robot.order) below.set(joint.parent, [...(below.get(joint.parent) ?? []), joint]);

  const body = (id: string, joint: Joint | null, indent: string) => {
    const { mass, com, inertia, visuals = [], collisions = [] } = robot.links.get(id)!;
    // The body's frame is the joint's frame at zero motion, so the joint needs no position of its
    // own and its axis can be written unchanged.
    lines.push(`${indent}<body name="${esc(id)}"${placed(joint?.origin ?? IDENTITY)}>`);
    if (mass > 0) {
      // `fullinertia` wants xx, yy, zz, xy, xz, yz, picked here from the nine values of a 3 × 3
      // matrix stored row by row.
      const tensor = [0, 4, 8, 1, 2, 5].map((i) => inertia[i]);
      lines.push(`${indent}  <inertial pos="${list(com)}" mass="${number(mass)}" fullinertia="${list(tensor)}"/>`);
    }
    // A body without a joint element is welded to its parent, which is what a fixed joint means.
    if (joint && joint.type !== 'fixed') lines.push(`${indent}  ${jointLine(joint)}`);
    const shape = (each: Shape, more: string) =>
      void lines.push(`${indent}  <geom ${'mesh' in each ? `type="mesh" mesh="${esc(meshes.get(meshKey(each)))}"` : solid(each)}${placed(each.origin)}${more}/>`);
    for (const each of visuals) shape(each, ' contype="0" conaffinity="0" group="2"'); // seen, but touching nothing
    for (const each of collisions) shape(each, ' group="3"');
    for (const next of below.get(id) ?? []) body(next.child, next, `${indent}  `);
    lines.push(`${indent}</body>`);
  };
  // Each link that no joint moves starts a tree of its own, so a robot with several roots is
  // written whole.
  for (const id of robot.links.keys()) if (!robot.joints.some(({ child }) => child === id)) body(id, null, '    ');

  // Standard rows in `robotFromDH` put a massless "_start" link behind each moving joint, so such
  // arms need the bounds.
  const light = robot.joints.some(({ type, child }) => type !== 'fixed' && !(robot.links.get(child)!.mass > 0));
  const assets = [...meshes].map(([key, name]) => {
    const { mesh, scale } = JSON.parse(key) as Mesh;
    return `    <mesh name="${esc(name)}" file="${esc(mesh)}"${scale.some((value) => value !== 1) ? ` scale="${list(scale)}"` : ''}/>`;
  });
  const folder = meshdir === undefined ? '' : ` meshdir="${esc(meshdir)}"`;
  const bounds = light ? ' boundmass="1e-9" boundinertia="1e-12"' : ''; // the simulator refuses a moving body without mass
  return [
    `<mujoco model="${esc(robot.name)}">`,
    `  <compiler angle="radian" autolimits="true"${folder}${bounds}/>`,
    `  <option gravity="${list(gravity)}"/>`,
    ...(assets.length ? ['  <asset>', ...assets, '  </asset>'] : []),
    '  <worldbody>', ...lines, '  </worldbody>',
    '</mujoco>', '',
  ].join('\n');
}

/**
 * The simulator moves a joint by its coordinate minus `ref`. With an offset of 0.2 and a
 * coordinate of 0.5 that is 0.5 + 0.2 = 0.7, the same as in `frames`.
 */
function jointLine({ name, type, axis, limit, damping, offset }: Joint): string {
  const range = type !== 'continuous' && limit?.lower !== undefined && limit.upper !== undefined ? ` range="${number(limit.lower)} ${number(limit.upper)}"` : '';
  const more = `${range}${damping ? ` damping="${number(damping)}"` : ''}${offset ? ` ref="${number(-offset)}"` : ''}`;
  return `<joint name="${esc(name)}" type="${type === 'prismatic' ? 'slide' : 'hinge'}" axis="${list(axis)}"${more}/>`;
}

/// The format counts boxes and cylinders from their middle.
const solid = ({ solid: type, size }: Solid) => `type="${type}" size="${list(size.map((value, i) => (type === 'box' || i ? value / 2 : value)))}"`;

/**
 * The origin stays out of the key: one mesh in two places is one asset, but the same file at
 * another scale is a second one.
 */
const meshKey = ({ mesh, scale }: Mesh) => JSON.stringify({ mesh, scale });

/// Each mesh is named after its file; a name that another one has gets a number.
function meshNames(robot: Robot): Map<string, string> {
  const names = new Map<string, string>();
  const taken = new Set<string>();
  for (const { visuals = [], collisions = [] } of robot.links.values()) {
    for (const shape of [...visuals, ...collisions]) {
      if (!('mesh' in shape) || names.has(meshKey(shape))) continue;
      const stem = shape.mesh.replace(/^.*[/\\]/, '').replace(/(?<=.)\.[^.]*$/, '');
      let name = stem;
      for (let n = 2; taken.has(name); n++) name = `${stem}_${n}`;
      taken.add(name);
      names.set(meshKey(shape), name);
    }
  }
  return names;
}

function placed({ R, p }: Transform): string {
  const quat = quatOfR(R);
  // Comparing the printed text lets a rotation that differs from none only by rounding count as
  // none.
  const turn = list(quat) === '1 0 0 0' ? '' : ` quat="${list(quat)}"`;
  return `${p.some((value) => Math.abs(value) >= 1e-15) ? ` pos="${list(p)}"` : ''}${turn}`;
}

/// At most 15 digits, in the shortest form.
const number = (value: number) => String(Number(value.toPrecision(15)));
const list = (values: readonly number[]) => values.map((value) => (Math.abs(value) < 1e-15 ? '0' : number(value))).join(' ');
