/// A graphics context that does nothing, for measuring what the page itself does for a frame.

import { WebGLRenderer } from 'three';

/// The answers that a renderer can't do without.
const ANSWERS: Record<string, unknown> = {
  getContextAttributes: {},
  getShaderPrecisionFormat: { precision: 23, rangeMin: 127, rangeMax: 127 },
  getSupportedExtensions: [],
  getExtension: null,
  getActiveUniform: null,
  getActiveAttrib: null,
  getShaderInfoLog: '',
  getProgramInfoLog: '',
  getAttribLocation: 0,
  getError: 0,
  checkFramebufferStatus: 36053,
  isContextLost: false,
};

/**
 * Gives three's renderer a proxy in place of a real context. Names with a capital first letter
 * yield numbers, all others functions, and both are remembered, so asking twice gives the same
 * value.
 */
export function stillRenderer(width: number, height: number): WebGLRenderer {
  const names = new Map<string, number>();
  const made = new Map<string, () => unknown>();
  const context = new Proxy({} as Record<string, unknown>, {
    get(own, name: string) {
      if (name in own) return own[name];
      // constants are told apart by their names
      if (/^[A-Z]/.test(name)) return names.get(name) ?? (names.set(name, 1000 + names.size), names.get(name));
      const answer = made.get(name) ?? answerOf(name, names);
      made.set(name, answer);
      return answer;
    },
  });
  const canvas = { width, height, style: {}, addEventListener() {}, removeEventListener() {} };
  return new WebGLRenderer({ canvas: canvas as unknown as HTMLCanvasElement, context: context as unknown as WebGL2RenderingContext });
}

function answerOf(name: string, names: Map<string, number>): (...given: unknown[]) => unknown {
  if (name === 'getParameter') {
    return (what) => {
      // Only the number arrives here, so its name is looked up backwards among the constants
      // handed out so far.
      const asked = [...names].find(([, value]) => value === what)?.[0] ?? '';
      if (asked === 'VERSION') return 'WebGL 2.0';
      return /VIEWPORT|SCISSOR_BOX/.test(asked) ? [0, 0, 1, 1] : 16;
    };
  }
  // With no active uniforms or attributes there is nothing for the renderer to look up in a
  // program; true for the rest lets compiling and linking count as done.
  if (name === 'getProgramParameter') return (_, what) => (what === names.get('ACTIVE_UNIFORMS') || what === names.get('ACTIVE_ATTRIBUTES') ? 0 : true);
  // A new object for each call keeps buffers, textures and programs distinct from one another.
  if (name.startsWith('create')) return () => ({});
  // Asking for the key rather than the value keeps answers such as null, 0 and false.
  return Object.hasOwn(ANSWERS, name) ? () => ANSWERS[name] : () => undefined;
}
