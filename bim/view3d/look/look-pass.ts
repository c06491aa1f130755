/// Looks that need more than the materials: "soft" darkens corners and joints, where little of the sky
/// reaches, and "ink" draws the model as lines on paper. The scene is drawn into a target with its depth,
/// from which the pass works out what it adds.

import {
  Color,
  DepthStencilFormat,
  DepthTexture,
  HalfFloatType,
  Matrix4,
  type PerspectiveCamera,
  RedFormat,
  type Scene,
  ShaderMaterial,
  UnsignedInt248Type,
  Vector2,
  type WebGLRenderer,
  WebGLRenderTarget,
} from 'three';
import { FullScreenQuad } from 'three/addons/postprocessing/Pass.js';
import type { Look } from './looks3d';

const REACH = 0.9; // m from which surfaces still shade one another

/**
 * The quad's positions are used as clip coordinates directly, so it fills the target wherever the
 * camera stands.
 */
const vertexShader = `
  varying vec2 vUv;
  void main() {
    vUv = uv;
    gl_Position = vec4( position.xy, 0.0, 1.0 );
  }`;

/**
 * Put in front of both fragment shaders. `viewPoint` turns a screen position and its stored depth
 * into a point in camera space: both are stretched from 0 to 1 into -1 to 1, multiplied by the
 * inverse projection and divided by w. Points before the camera have a negative z, hence the
 * `-p.z` in the shading.
 */
const readDepth = `
  uniform sampler2D depthMap;
  uniform mat4 unproject;
  uniform vec2 pixel;
  varying vec2 vUv;
  vec3 viewPoint( vec2 at ) {
    vec4 p = unproject * vec4( vec3( at, texture2D( depthMap, at ).x ) * 2.0 - 1.0, 1.0 );
    return p.xyz / p.w;
  }`;

// After McGuire and others, "The Alchemy screen-space ambient obscurance algorithm", 2011
const shadeShader = `${readDepth}
  uniform float reach;
  uniform float metre;
  void main() {
    if ( texture2D( depthMap, vUv ).x >= 1.0 ) { gl_FragColor = vec4( 1.0 ); return; }
    vec3 p = viewPoint( vUv );
    vec3 right = viewPoint( vUv + vec2( pixel.x, 0.0 ) ) - p;
    vec3 left = p - viewPoint( vUv - vec2( pixel.x, 0.0 ) );
    vec3 up = viewPoint( vUv + vec2( 0.0, pixel.y ) ) - p;
    vec3 down = p - viewPoint( vUv - vec2( 0.0, pixel.y ) );
    vec3 n = normalize( cross( abs( right.z ) < abs( left.z ) ? right : left, abs( up.z ) < abs( down.z ) ? up : down ) );
    float spread = clamp( reach * metre / -p.z, 2.0, 160.0 );
    float turn = 6.2832 * fract( 52.9829189 * fract( dot( gl_FragCoord.xy, vec2( 0.06711056, 0.00583715 ) ) ) );
    float sum = 0.0;
    for ( int i = 0; i < 14; i ++ ) {
      float away = ( float( i ) + 0.5 ) / 14.0;
      float angle = turn + float( i ) * 2.39996;
      vec3 q = viewPoint( vUv + vec2( cos( angle ), sin( angle ) ) * away * spread * pixel ) - p;
      float far = dot( q, q );
      float near = max( 0.0, 1.0 - far / ( reach * reach ) );
      sum += near * max( 0.0, dot( q, n ) + 0.0008 * p.z ) / ( sqrt( far ) + 0.01 );
    }
    gl_FragColor = vec4( clamp( 1.0 - sum / 14.0 * 1.9, 0.0, 1.0 ) );
  }`;

/**
 * `shade` averages 4 by 4 texels and weighs each by how near its depth is: an equal depth counts
 * 50, one 5% off about 0.98, so shade doesn't bleed across an edge. In ink, the two branches of
 * `tone` meet at a light of 0.4, where 0.4 × 0.4 × 6.25 is 1 and both give `1 - wash`; from 0.75
 * on, the paper stays blank.
 */
const paintShader = `${readDepth}
  uniform sampler2D colorMap;
  uniform sampler2D shadeMap;
  uniform vec3 paper;
  uniform vec3 ink;
  uniform bool drawing;
  uniform float wash;
  float shade() {
    float depth = viewPoint( vUv ).z;
    float sum = 0.0;
    float weight = 0.0;
    for ( int y = - 2; y < 2; y ++ ) for ( int x = - 2; x < 2; x ++ ) {
      vec2 at = vUv + ( vec2( x, y ) + 0.5 ) * pixel;
      float like = 1.0 / ( 0.02 + abs( viewPoint( at ).z - depth ) / abs( depth ) * 20.0 );
      sum += texture2D( shadeMap, at ).x * like;
      weight += like;
    }
    return sum / weight;
  }
  // a silhouette is where the depth bends: on a plane, however steep, its second difference is nothing
  float silhouette() {
    float most = 0.0;
    float here = 1.0 / viewPoint( vUv ).z;
    for ( int i = 0; i < 2; i ++ ) {
      vec2 step = i == 0 ? vec2( pixel.x, 0.0 ) : vec2( 0.0, pixel.y );
      most = max( most, abs( 1.0 / viewPoint( vUv + step ).z + 1.0 / viewPoint( vUv - step ).z - 2.0 * here ) / abs( here ) );
    }
    return smoothstep( 0.01, 0.04, most );
  }
  void main() {
    vec3 color = texture2D( colorMap, vUv ).rgb;
    float sky = texture2D( depthMap, vUv ).x;
    float open = shade();
    if ( drawing ) {
      // the faces are white by now: what is dark is a line, what has a colour is selected or glass
      float light = dot( color, vec3( 0.2126, 0.7152, 0.0722 ) ) * mix( 0.8, 1.0, open );
      float tone = sky >= 1.0 ? 1.0 : light < 0.4 ? light * light * ( 1.0 - wash ) * 6.25 : 1.0 - wash * ( 1.0 - min( 1.0, ( light - 0.4 ) / 0.35 ) );
      float tint = max( color.r, max( color.g, color.b ) ) - min( color.r, min( color.g, color.b ) );
      color = mix( mix( ink, paper, tone ), color, smoothstep( 0.12, 0.4, tint ) );
      color = mix( color, ink, silhouette() );
    } else if ( sky < 1.0 ) {
      color *= mix( 0.25, 1.0, open );
    }
    gl_FragColor = vec4( color, 1.0 );
    #include <colorspace_fragment>
  }`;

/**
 * One frame takes three draws: the scene into a target with depth, the shade from that depth into
 * a target of its own, and both together onto the screen. `paint` sets the colours that the ink
 * look uses from the next frame on.
 */
export class LookPass {
  private scene: WebGLRenderTarget | null = null;
  /**
   * One channel is enough, as the shaders read only `x`. It starts at one pixel and gets its real
   * size in `targetOf`.
   */
  private readonly shade = new WebGLRenderTarget(1, 1, { format: RedFormat, depthBuffer: false });
  private readonly quad = new FullScreenQuad();
  /**
   * Both materials hold this same object, so a value set once per frame reaches both passes.
   */
  private readonly uniforms = {
    depthMap: { value: null as DepthTexture | null },
    colorMap: { value: null as WebGLRenderTarget['texture'] | null },
    shadeMap: { value: this.shade.texture },
    unproject: { value: new Matrix4() },
    pixel: { value: new Vector2() },
    reach: { value: REACH },
    metre: { value: 1 }, // pixels that a metre takes at a depth of one
    paper: { value: new Color() },
    ink: { value: new Color() },
    wash: { value: 0 }, // how much ink the shade takes
    drawing: { value: false },
  };
  /**
   * Undefined until the first frame has asked; after that the answer stays, also when it is false.
   */
  private complete: boolean | undefined; // whether the target can be drawn into
  /**
   * These must come after `uniforms`: fields are set in order, and `material` reads it.
   */
  private readonly shading = this.material(shadeShader);
  private readonly painting = this.material(paintShader);

  constructor(private readonly renderer: WebGLRenderer) {}

  /// Draws the look to the screen. False when this device has no targets for it.
  render(scene: Scene, camera: PerspectiveCamera, look: Look): boolean {
    const { renderer, uniforms } = this;
    // Counted in real pixels, with the pixel ratio included, so that one texel of the targets is
    // one pixel of the screen.
    const size = renderer.getDrawingBufferSize(new Vector2());
    try {
      const target = this.targetOf(size);
      uniforms.depthMap.value = target.depthTexture;
      uniforms.colorMap.value = target.texture;
      uniforms.unproject.value.copy(camera.projectionMatrixInverse);
      uniforms.pixel.value.set(1 / size.x, 1 / size.y);
      // Element 5 is the cotangent of half the vertical view angle. At 90 degrees and 1000 pixels
      // of height it gives 1 × 0.5 × 1000 = 500. The shader then looks 0.9 × 500 / 10 = 45 pixels
      // around a point 10 m away, held between 2 and 160.
      uniforms.metre.value = camera.projectionMatrix.elements[5] * 0.5 * size.y;
      uniforms.drawing.value = look === 'ink';
      renderer.setRenderTarget(target);
      // Asks about the framebuffer bound at this moment, so the target has to be set first. It
      // also comes before the scene is drawn, so a device that can't do it loses no time on that.
      if (!this.whole()) return false;
      renderer.render(scene, camera);
      // The order is fixed: shading reads the depth that the scene just left, and painting reads
      // the scene's colours and this shade.
      this.draw(this.shading, this.shade);
      this.draw(this.painting, null);
      return true;
    } catch {
      // An error ends like an incomplete target, so the caller has only one kind of failure to
      // handle.
      return false;
    } finally {
      // Runs on every way out. After an early return the target would otherwise stay bound, and
      // whatever is drawn next would land in it instead of on the screen.
      renderer.setRenderTarget(null);
    }
  }

  /// A device without such targets gives no error, only nothing to see.
  private whole(): boolean {
    const gl = this.renderer.getContext();
    return (this.complete ??= gl.checkFramebufferStatus(gl.FRAMEBUFFER) === gl.FRAMEBUFFER_COMPLETE);
  }

  /**
   * The colours are copied, so the caller may go on changing its own. Which of the two is brighter
   * is judged by green alone. With a wash of 0.2, a face at a light of 0.4 goes a fifth of the way
   * from paper to ink.
   */
  paint(paper: Color, ink: Color): void {
    this.uniforms.paper.value.copy(paper);
    this.uniforms.ink.value.copy(ink);
    // bright ink on a dark page carries further
    this.uniforms.wash.value = ink.g > paper.g ? 0.035 : 0.2;
  }

  dispose(): void {
    // There is no scene target if nothing was ever rendered; the rest exists from construction on.
    this.scene?.depthTexture?.dispose();
    this.scene?.dispose();
    this.shade.dispose();
    this.shading.dispose();
    this.painting.dispose();
    this.quad.dispose();
  }

  private material(fragmentShader: string): ShaderMaterial {
    // Depth is neither tested nor written, because a pass has to reach every pixel of its target.
    return new ShaderMaterial({ vertexShader, fragmentShader, uniforms: this.uniforms, depthTest: false, depthWrite: false });
  }

  private draw(material: ShaderMaterial, target: WebGLRenderTarget | null): void {
    this.renderer.setRenderTarget(target);
    // One quad serves both passes, so its material is set before each draw.
    this.quad.material = material;
    this.quad.render(this.renderer);
  }

  private targetOf({ x, y }: Vector2): WebGLRenderTarget {
    if (!this.scene) {
      // A texture instead of a plain depth buffer, because the shaders have to read it. The type
      // packs 24 bits of depth with 8 of stencil and belongs with the format set below.
      const depthTexture = new DepthTexture(x, y, UnsignedInt248Type);
      depthTexture.format = DepthStencilFormat;
      // Half floats keep the linear colours fine enough in the dark; the paint shader converts
      // them for the screen at its very end.
      this.scene = new WebGLRenderTarget(x, y, { type: HalfFloatType, samples: 4, stencilBuffer: true, depthTexture });
    }
    if (this.scene.width !== x || this.scene.height !== y) this.scene.setSize(x, y);
    // Compared apart from the scene target, which is created at full size while this one still has
    // its single pixel. Resizing frees the storage, so it is done only when the size differs.
    if (this.shade.width !== x || this.shade.height !== y) this.shade.setSize(x, y);
    return this.scene;
  }
}
