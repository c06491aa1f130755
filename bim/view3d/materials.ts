/// The materials of the 3D view. Faces are matt and pushed a little back, so that the edge lines on them
/// never flicker. Edge lines fade where they would crowd: a segment of a few pixels turns pale, so that a
/// distant railing stays a railing.

import {
  Color,
  DoubleSide,
  LineBasicMaterial,
  type Material,
  MeshLambertMaterial,
  PointsMaterial,
  SRGBColorSpace,
  type WebGLProgramParametersWithUniforms,
} from 'three';
import type { Rgba } from '../ifc/meshes';

type Shader = WebGLProgramParametersWithUniforms;

interface Patch {
  key(): string;
  apply(shader: Shader): void;
}

const patches = new WeakMap<Material, Patch[]>();

/// Changes a built-in shader. Several changes of one material add up; `key` tells apart what they make.
export function patchShader(material: Material, patch: Patch): void {
  const list = patches.get(material) ?? [];
  if (!list.length) {
    patches.set(material, list);
    material.onBeforeCompile = (shader) => {
      for (const each of list) each.apply(shader);
    };
    material.customProgramCacheKey = () => list.map((each) => each.key()).join();
  }
  list.push(patch);
}

/// Pushes faces back just far enough for the lines on them. Further, the edges under a thin layer would shine through it.
const BEHIND_LINES = { polygonOffset: true, polygonOffsetFactor: 0.6, polygonOffsetUnits: 1 };

export const GHOSTED = 0.1; // opacity of ghosted faces

/// How the page shows the light on faces, shared by all of them: `lift` brightens the middle tones and leaves white as it
/// is, `least` is what the darkest still show, so that black steel doesn't vanish on a dark page.
export const TONES = { lift: { value: 0 }, least: { value: 0 } };

export function toned<T extends Material>(material: T): T {
  patchShader(material, {
    key: () => 'toned',
    apply(shader) {
      Object.assign(shader.uniforms, { toneLift: TONES.lift, toneLeast: TONES.least });
      shader.fragmentShader = shader.fragmentShader.replace('#include <common>', '#include <common>\nuniform float toneLift;\nuniform float toneLeast;').replace(
        '#include <opaque_fragment>',
        `outgoingLight *= ( 1.0 + toneLift ) / ( 1.0 + toneLift * min( outgoingLight, vec3( 1.0 ) ) );
        outgoingLight = mix( vec3( toneLeast ), vec3( 1.0 ), outgoingLight );
        #include <opaque_fragment>`,
      );
    },
  });
  return material;
}

/// Rooms are drawn as a hint of volume.
export const SPACE: Rgba = [0.42, 0.6, 0.84, 0.16];

/// With `tinted`, the colour comes from the corners.
export function faceMaterial([r, g, b, a]: Rgba, tinted = false): MeshLambertMaterial {
  const clear = a < 0.999;
  return toned(
    new MeshLambertMaterial({
      color: tinted ? 0xffffff : new Color().setRGB(r, g, b, SRGBColorSpace),
      vertexColors: tinted,
      side: DoubleSide,
      transparent: clear,
      opacity: clear ? Math.max(a, 0.08) : 1,
      depthWrite: !clear,
      forceSinglePass: true,
      ...BEHIND_LINES,
    }),
  );
}

export function ghostMaterial(color: Color): MeshLambertMaterial {
  return new MeshLambertMaterial({
    color,
    side: DoubleSide,
    transparent: true,
    opacity: GHOSTED,
    depthWrite: false,
    forceSinglePass: true,
    ...BEHIND_LINES,
  });
}

/// The longest segment whose length the lines still tell apart, in metres.
const LONGEST = 4;

/// How long each segment is, for both its ends, in one byte.
export function spansOf(positions: Float32Array): Uint8Array {
  const spans = new Uint8Array(positions.length / 3);
  for (let at = 0, vertex = 0; at < positions.length; at += 6, vertex += 2) {
    const length = Math.hypot(positions[at] - positions[at + 3], positions[at + 1] - positions[at + 4], positions[at + 2] - positions[at + 5]);
    spans[vertex] = spans[vertex + 1] = Math.max(1, Math.round(Math.sqrt(Math.min(1, length / LONGEST)) * 255));
  }
  return spans;
}

/// `pixels` is shared by all edge lines: how many device pixels one metre takes at a depth of one metre.
export function edgeMaterial(color: Color, opacity: number, pixels: { value: number }): LineBasicMaterial {
  const material = new LineBasicMaterial({ color, transparent: true, opacity, depthWrite: false });
  patchShader(material, {
    key: () => 'edge',
    apply(shader) {
      shader.uniforms.edgePixels = pixels;
      shader.vertexShader = shader.vertexShader
        .replace('#include <common>', '#include <common>\nattribute float span;\nuniform float edgePixels;\nvarying float vFade;')
        .replace(
          '#include <project_vertex>',
          `#include <project_vertex>
          float edgeLength = span * span * ${LONGEST.toFixed(1)} * edgePixels / max( gl_Position.w, 1e-4 );
          vFade = smoothstep( 0.5, 20.0, edgeLength );
          if ( span == 0.0 ) gl_Position = vec4( 2.0, 2.0, 2.0, 1.0 );`,
        );
      shader.fragmentShader = shader.fragmentShader
        .replace('#include <common>', '#include <common>\nvarying float vFade;')
        .replace(
          '#include <opaque_fragment>',
          // a line of next to no length gets a depth of its own, and would shine through what hides it
          `if ( vFade <= 0.0 ) discard;
          diffuseColor.a *= mix( 0.08, 1.0, vFade );
          #include <opaque_fragment>`,
        );
    },
  });
  return material;
}

/// Round marks of a constant size on the screen, over everything: white with a ring in their colour. The
/// attribute `dotSize` gives their width in pixels.
export function dotMaterial(): PointsMaterial {
  const material = new PointsMaterial({ size: 1, sizeAttenuation: false, transparent: true, depthTest: false, depthWrite: false });
  patchShader(material, {
    key: () => 'dot',
    apply(shader) {
      shader.vertexShader = shader.vertexShader
        .replace('#include <common>', '#include <common>\nattribute float dotSize;\nvarying float vDot;')
        .replace('gl_PointSize = size;', 'gl_PointSize = dotSize * size;\nvDot = gl_PointSize;');
      shader.fragmentShader = shader.fragmentShader
        .replace('#include <common>', '#include <common>\nvarying float vDot;')
        .replace(
          '#include <opaque_fragment>',
          `float dotAt = length( gl_PointCoord - 0.5 ) * vDot;
          float dotEdge = vDot * 0.5 - 0.5;
          outgoingLight = mix( vec3( 1.0 ), outgoingLight, smoothstep( 0.0, 1.0, dotAt - dotEdge * 0.62 ) );
          diffuseColor.a *= 1.0 - smoothstep( -0.5, 0.5, dotAt - dotEdge );
          #include <opaque_fragment>`,
        );
    },
  });
  return material;
}
