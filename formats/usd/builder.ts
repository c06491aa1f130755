/// Makes the layers that the suite writes from its own models, by its convention "orvane-usd-1": a root prim,
/// valid names that are unique under their parent, and materials that both physically based renderers and
/// simple previews understand.

import { type AttributeOptions, childPath, identifier, Layer, ROOT } from './layer';
import { type Plain, type TypeName, V, type Value } from './values';

export interface BuilderOptions {
  app?: string;
  appVersion?: string;
  source?: string; // path or name of the file that the scene comes from
}

export interface PrimOptions {
  kind?: string;
  displayName?: string; // words, where the name had to be made valid
}

export interface GroupOptions {
  displayName?: string;
  purpose?: string; // "guide" for what renderers leave out
}

/// Parameters of OpenPBR, the surface model of MaterialX.
export interface SurfaceParameters {
  base_color: [number, number, number]; // linear
  specular_roughness?: number;
  geometry_opacity?: number;
  geometry_thin_walled?: boolean;
}

export const OPENPBR_TYPES = { base_color: 'color3f', specular_roughness: 'float', geometry_opacity: 'float', geometry_thin_walled: 'bool' } as const satisfies Record<keyof SurfaceParameters, TypeName>;
export const OPENPBR_DEFAULTS = { base_color: [0.8, 0.8, 0.8], specular_roughness: 0.3, geometry_opacity: 1, geometry_thin_walled: false } satisfies SurfaceParameters;

const BOUND = V('listop:token', { prependedItems: ['MaterialBindingAPI'] });
const TRANSFORM = 'xformOp:transform';
const TRANSFORM_ALONE = V('token[]', [TRANSFORM]);

export class UsdBuilder {
  readonly layer = new Layer();
  readonly root: string;
  looks = ''; // path of the scope that holds the materials, once there is one
  readonly materials: string[] = [];
  private readonly names = new Map<string, Map<string, number>>(); // under each parent, with how often each was asked for

  constructor({ app = 'Orvane', appVersion, source }: BuilderOptions = {}) {
    const { layer } = this;
    const about = new Map([['app', V('string', app)], ['convention', V('string', 'orvane-usd-1')]]);
    if (appVersion) about.set('appVersion', V('string', appVersion));
    // only the name: folders tell of the person's machine
    if (source) about.set('source', V('string', source.slice(Math.max(source.lastIndexOf('/'), source.lastIndexOf('\\')) + 1)));
    layer.set(ROOT, 'defaultPrim', V('token', 'World'));
    layer.set(ROOT, 'metersPerUnit', V('double', 1));
    layer.set(ROOT, 'upAxis', V('token', 'Z'));
    layer.set(ROOT, 'customLayerData', V('dictionary', new Map([['orvane', V('dictionary', about)]])));
    this.root = this.prim(ROOT, 'World', 'Xform', { kind: 'assembly' });
  }

  /// Gives the new prim's path.
  prim(parent: string, name: string, type: string, { kind, displayName }: PrimOptions = {}): string {
    const own = this.unique(parent, name);
    return this.layer.addPrim(parent, own, type, {
      ...(kind && { kind: V('token', kind) }),
      ...(displayName && displayName !== own && { displayName: V('string', displayName) }),
    });
  }

  /// A prim that others stand under.
  group(parent: string, name: string, { displayName, purpose }: GroupOptions = {}): string {
    const path = this.prim(parent, name, 'Xform', { kind: 'group', displayName });
    if (purpose) this.attr(path, 'purpose', 'token', purpose, { uniform: true });
    return path;
  }

  attr(prim: string, name: string, type: TypeName, value?: Plain | Value, options?: AttributeOptions): string {
    return this.layer.addAttr(prim, name, type, value, options);
  }

  /// A prim's own transform: three axes and the origin, each in a row of four numbers.
  setMatrix(prim: string, matrix: ArrayLike<number>): void {
    this.attr(prim, TRANSFORM, 'matrix4d', Array.from(matrix));
    this.attr(prim, 'xformOpOrder', 'token[]', TRANSFORM_ALONE, { uniform: true });
  }

  bind(prim: string, material: string): void {
    this.layer.set(prim, 'apiSchemas', BOUND);
    this.layer.addRel(prim, 'material:binding', [material]);
  }

  /// A material's path. Renderers that don't know OpenPBR take the preview surface.
  material(name: string, parameters: SurfaceParameters, displayName?: string): string {
    this.looks ||= this.prim(this.root, 'Looks', 'Scope');
    const path = this.prim(this.looks, name, 'Material', { displayName });
    const surface = childPath(path, 'OpenPBR');
    const preview = childPath(path, 'Preview');
    this.attr(path, 'outputs:mtlx:surface', 'token', undefined, { from: `${surface}.outputs:out` });
    this.attr(path, 'outputs:surface', 'token', undefined, { from: `${preview}.outputs:surface` });

    this.prim(path, 'OpenPBR', 'Shader');
    this.attr(surface, 'info:id', 'token', 'ND_open_pbr_surface_surfaceshader', { uniform: true });
    for (const each of Object.keys(OPENPBR_TYPES) as (keyof SurfaceParameters)[]) {
      const value = parameters[each];
      if (value !== undefined) this.attr(surface, `inputs:${each}`, OPENPBR_TYPES[each], value);
    }
    this.attr(surface, 'outputs:out', 'token');

    const { base_color, specular_roughness, geometry_opacity } = { ...OPENPBR_DEFAULTS, ...parameters };
    this.prim(path, 'Preview', 'Shader');
    this.attr(preview, 'info:id', 'token', 'UsdPreviewSurface', { uniform: true });
    this.attr(preview, 'inputs:diffuseColor', 'color3f', base_color);
    this.attr(preview, 'inputs:roughness', 'float', specular_roughness);
    if (geometry_opacity < 1) this.attr(preview, 'inputs:opacity', 'float', geometry_opacity);
    this.attr(preview, 'outputs:surface', 'token');
    this.materials.push(path);
    return path;
  }

  private unique(parent: string, name: string): string {
    let taken = this.names.get(parent);
    if (!taken) this.names.set(parent, (taken = new Map()));
    const wanted = identifier(name);
    let own = wanted;
    let count = taken.get(wanted) ?? 0;
    while (taken.has(own)) own = `${wanted}_${++count}`;
    taken.set(wanted, count);
    taken.set(own, taken.get(own) ?? 0);
    return own;
  }
}
