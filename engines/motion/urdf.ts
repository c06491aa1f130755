/// Reads robots from URDF files.

import { msg } from './messages';
import { problem } from './problem';
import { Robot, type JointGiven, type Link, type Shape } from './robot';
import { kid, kids, parseXml, XmlError, type XmlNode } from './shared/xml';
import { axisAngle, IDENTITY, product, transposed, type Transform, type Vec } from './spatial';

/// Throws in words at the first list of numbers that can't be read, and when the text is no URDF at all.
export function readUrdf(text: string): Robot {
  const root = rootOf(text);
  const links: Record<string, Partial<Link>> = {};
  // Of links with the same name the last one stays; those without a name share the empty key.
  for (const link of kids(root, 'link')) links[link.attrs.name ?? ''] = linkOf(link);
  const joints = kids(root, 'joint');
  const robot = new Robot({ name: root.attrs.name, links, joints: joints.map(jointOf) });
  // The robot must exist first, as the warnings join its own list of problems. They tell what
  // `jointOf` has dropped: floating and planar joints were made fixed, and a `mimic` element was
  // not read. A joint with both gets only the first warning.
  for (const joint of joints) {
    const { name = '', type = '' } = joint.attrs;
    const lost = ['floating', 'planar'].includes(type) ? 'unmoved' : kid(joint, 'mimic') ? 'mimic' : null;
    if (lost) robot.problems.push(problem(lost, 'warning', msg(`wjmotion.urdf.${lost}`, { name, type }), [{ id: name }]));
  }
  return robot;
}

function rootOf(text: string): XmlNode {
  try {
    const root = parseXml(text);
    if (root.name === 'robot') return root;
  } catch (error) {
    // Only the reader's own errors are put into words for the user; anything else passes on
    // unchanged. Errors about limits carry no line and report 0.
    if (!(error instanceof XmlError)) throw error;
    throw new Error(msg('wjmotion.urdf.xml', { line: error.line ?? 0 }));
  }
  throw new Error(msg('wjmotion.urdf.other'));
}

/// The attributes that give a solid's sizes, with how many numbers each has.
const SOLIDS = [
  { solid: 'box', keys: [['size', 3]] },
  { solid: 'cylinder', keys: [['radius', 1], ['length', 1]] },
  { solid: 'sphere', keys: [['radius', 1]] },
] as const;

/**
 * Each `visual` or `collision` gives a mesh, or else the solids found in its geometry, or nothing.
 * Its origin is read first, so bad numbers there throw even when no shape comes of it.
 */
function linkOf(node: XmlNode): Partial<Link> {
  const name = `link "${node.attrs.name ?? ''}"`;
  const shapes = (kind: string) => kids(node, kind).flatMap((each): Shape[] => {
    const geometry = kid(each, 'geometry');
    const origin = originOf(each, `${name}, ${kind}`);
    const mesh = kid(geometry, 'mesh');
    if (mesh?.attrs.filename) return [{ mesh: mesh.attrs.filename, origin, scale: vec(mesh.attrs.scale, 'scale', name, [1, 1, 1]) }];
    return SOLIDS.flatMap(({ solid, keys }) => {
      const attrs = kid(geometry, solid)?.attrs;
      // The sizes are joined in the order of `keys`: a cylinder of radius 0.1 and length 0.5 has
      // the size [0.1, 0.5]. A missing attribute counts as an empty text, which `numbers` refuses.
      return attrs ? [{ solid, origin, size: keys.flatMap(([key, n]) => numbers(attrs[key] ?? '', n, key, name)) }] : [];
    });
  });
  const link: Partial<Link> = { visuals: shapes('visual'), collisions: shapes('collision') };
  const inertial = kid(node, 'inertial');
  // Without an `inertial` element mass, centre and inertia stay absent, which differs from the
  // zeros that an empty element gives.
  if (!inertial) return link;
  const { R, p } = originOf(inertial, `${name}, inertial`);
  const about = kid(inertial, 'inertia')?.attrs ?? {};
  // Six numbers fill the symmetric matrix below, so this order and that of the literal must agree.
  // An absent entry is 0, but one given as an empty text throws.
  const [xx, yy, zz, xy, xz, yz] = ['ixx', 'iyy', 'izz', 'ixy', 'ixz', 'iyz'].map((key) => numbers(about[key] ?? '0', 1, key, name)[0]);
  // The inertia is turned as R·I·Rᵀ. A quarter turn about z, for example, swaps the moments about
  // x and y. The offset `p` only becomes the centre of mass; the moments are not shifted by it.
  return {
    ...link,
    mass: numbers(kid(inertial, 'mass')?.attrs.value ?? '0', 1, 'mass', name)[0],
    com: p,
    inertia: product(product(R, [xx, xy, xz, xy, yy, yz, xz, yz, zz]), transposed(R)), // from the inertial frame's axes to the link's
  };
}

function jointOf(node: XmlNode): JointGiven {
  const { name = '', type = '' } = node.attrs;
  const what = `joint "${name}"`;
  // Undefined means that the element or its attribute is absent; a value that can't be read
  // throws.
  const figure = (element: string, key: string) => {
    const value = kid(node, element)?.attrs[key];
    return value === undefined ? undefined : numbers(value, 1, key, what)[0];
  };
  // Other types get no limit even if the file has one. For these two a lone `upper="1.5"` gives
  // the range 0 to 1.5, while no `limit` element at all gives undefined.
  const bounded = type === 'revolute' || type === 'prismatic';
  return {
    name,
    type: (type === 'floating' || type === 'planar' ? 'fixed' : type) as JointGiven['type'],
    parent: kid(node, 'parent')?.attrs.link ?? '',
    child: kid(node, 'child')?.attrs.link ?? '',
    axis: vec(kid(node, 'axis')?.attrs.xyz, 'xyz', `${what}, axis`, [1, 0, 0]), // as the format has it
    origin: originOf(node, what),
    damping: figure('dynamics', 'damping'),
    limit: bounded && kid(node, 'limit') ? { lower: figure('limit', 'lower') ?? 0, upper: figure('limit', 'upper') ?? 0 } : undefined,
  };
}

/// The placement by an element's first "origin": turned about x, then y, then z.
function originOf(node: XmlNode, what: string): Transform {
  const origin = kid(node, 'origin');
  // This is one shared object for all elements without an origin, so callers must not write into
  // it.
  if (!origin) return IDENTITY;
  const p = vec(origin.attrs.xyz, 'xyz', what, [0, 0, 0]);
  const [roll, pitch, yaw] = vec(origin.attrs.rpy, 'rpy', what, [0, 0, 0]);
  // The rightmost factor acts on a vector first, so swapping factors gives another placement. With
  // rpy "0 0 1.5708" only the yaw is left, and it takes the x axis to about [0, 1, 0].
  return { R: product(axisAngle([0, 0, 1], yaw), product(axisAngle([0, 1, 0], pitch), axisAngle([1, 0, 0], roll))), p };
}

function vec(text: string | undefined, key: string, what: string, usual: Vec): Vec {
  // The usual value stands in only for an absent attribute. An empty one goes to `numbers` and
  // throws, since it holds 0 numbers and not 3.
  if (text === undefined) return usual;
  const [x, y, z] = numbers(text, 3, key, what);
  return [x, y, z];
}

function numbers(text: string, n: number, key: string, what: string): number[] {
  // Empty words are filtered out, because `Number('')` would pass as 0 and an empty text would
  // count as one word.
  const words = text.trim().split(/\s+/).filter(Boolean);
  const named = key === 'xyz' || key === 'rpy' ? msg(`wjmotion.urdf.what.${key}`, { what }) : `${what}, ${key}`;
  if (words.length !== n) throw new Error(msg('wjmotion.urdf.count', { what: named, n, found: words.length }));
  return words.map((word) => {
    const value = Number(word);
    // This refuses infinite values as well as words that are no numbers; forms such as "1e-3"
    // pass.
    if (!Number.isFinite(value)) throw new Error(msg('wjmotion.urdf.badnumber', { what: named, value: word }));
    return value;
  });
}
