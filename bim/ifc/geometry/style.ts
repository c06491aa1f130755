/// Colours as the file gives them: an item's own style, else its layer's; for a product its material's, or
/// its type's. Where several could give a colour, the first that does wins.

import type { Colour } from '../types';
import type { GeoCtx } from './context';

export class Styles {
  /// Geometry that has no colour of its own.
  static readonly DEFAULT: Colour = Object.freeze({ x: 0.8, y: 0.8, z: 0.8, w: 1 });

  private readonly materials = new Map<number, Colour | undefined>();
  private readAt = -1; // the file's version that `materials` belongs to

  constructor(private readonly g: GeoCtx) {}

  first<T, R>(list: readonly T[] | undefined, f: (member: T) => R | undefined): R | undefined {
    for (const member of list ?? []) {
      const result = f(member);
      if (result !== undefined) return result;
    }
    return undefined;
  }

  /// The colour of a representation item, from its styled items and then from its layers.
  itemColor(item: number): Colour | undefined {
    return this.first(this.users('IFCSTYLEDITEM', 'Item', item), (s) => this.styledColor(s)) ?? this.layerColor(item);
  }

  /// The colour of a product: its material's, its type's material's, or that of a layer its shapes are on.
  productColor(pid: number): Colour | undefined {
    const { g } = this;
    const own = this.materialOf(pid);
    if (own) return own;
    const typed = this.first(this.users('IFCRELDEFINESBYTYPE', 'RelatedObjects', pid), (rel) => {
      const type = g.r(rel, 'RelatingType');
      return type === undefined ? undefined : this.materialOf(type);
    });
    const shape = g.r(pid, 'Representation');
    return typed ?? this.first(g.refs(g.a(shape, 'Representations')), (rep) => this.layerColor(rep));
  }

  /// The colour of a list of styles, as styled items and layers hold them.
  stylesColor(styles: readonly number[]): Colour | undefined {
    const { g } = this;
    return this.first(styles, (style) => {
      const type = g.t(style);
      if (type === 'IFCPRESENTATIONSTYLEASSIGNMENT') return this.stylesColor(g.refs(g.a(style, 'Styles')));
      return type === 'IFCSURFACESTYLE' ? this.first(g.refs(g.a(style, 'Styles')), (s) => this.shadingColor(s)) : undefined;
    });
  }

  private users(relation: string, attribute: string, id: number): readonly number[] | undefined {
    return this.g.s.has(relation) ? this.g.f.inverse(relation, attribute).get(id) : undefined;
  }

  private styledColor(styled: number): Colour | undefined {
    return this.stylesColor(this.g.refs(this.g.a(styled, 'Styles')));
  }

  private layerColor(id: number): Colour | undefined {
    const layers = this.users('IFCPRESENTATIONLAYERWITHSTYLE', 'AssignedItems', id);
    return this.first(layers, (layer) => this.stylesColor(this.g.refs(this.g.a(layer, 'LayerStyles'))));
  }

  private shadingColor(shading: number): Colour | undefined {
    const { g } = this;
    if (!g.is(shading, 'IFCSURFACESTYLESHADING')) return undefined;
    const rgb = g.r(shading, 'SurfaceColour');
    if (g.t(rgb) !== 'IFCCOLOURRGB') return undefined;
    const part = (name: string): number => unit(g.n(rgb, name, 0));
    return { x: part('Red'), y: part('Green'), z: part('Blue'), w: 1 - unit(g.n(shading, 'Transparency', 0)) };
  }

  private materialOf(object: number): Colour | undefined {
    return this.first(this.users('IFCRELASSOCIATESMATERIAL', 'RelatedObjects', object), (rel) =>
      this.materialColor(this.g.r(rel, 'RelatingMaterial')),
    );
  }

  /// The colour of a material, or of the first coloured one in a set, list or usage.
  private materialColor(id: number | undefined, depth = 0): Colour | undefined {
    const { g, materials } = this;
    if (id === undefined || depth > 4) return undefined;
    if (this.readAt !== g.f.version) {
      materials.clear();
      this.readAt = g.f.version;
    }
    if (materials.has(id)) return materials.get(id);
    const parts = [
      ...PART_LISTS.flatMap((name) => g.refs(g.a(id, name))),
      ...PARTS.map((name) => g.r(id, name)).filter((part) => part !== undefined),
    ];
    const colour =
      g.t(id) === 'IFCMATERIAL'
        ? this.first(this.users('IFCMATERIALDEFINITIONREPRESENTATION', 'RepresentedMaterial', id), (definition) =>
            this.first(g.refs(g.a(definition, 'Representations')), (rep) =>
              this.first(g.refs(g.a(rep, 'Items')), (item) => this.styledColor(item)),
            ),
          )
        : this.first(parts, (part) => this.materialColor(part, depth + 1));
    materials.set(id, colour);
    return colour;
  }
}

/// Where sets, lists and usages of materials keep their members, and where a member keeps its material.
const PART_LISTS = ['MaterialLayers', 'MaterialProfiles', 'MaterialConstituents', 'Materials'];
const PARTS = ['ForLayerSet', 'ForProfileSet', 'Material'];

const unit = (v: number): number => Math.min(1, Math.max(0, v));
