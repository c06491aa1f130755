/// The ground under the model: a faint grid that fades with distance, and the sun's shadow on it. Seen from
/// below it is not there.

import { type Box3, type Color, Group, Mesh, PlaneGeometry, ShaderMaterial, ShadowMaterial, Vector3 } from 'three';

const vertexShader = `
  varying vec3 vWorld;
  void main() {
    vec4 world = modelMatrix * vec4( position, 1.0 );
    vWorld = world.xyz;
    gl_Position = projectionMatrix * viewMatrix * world;
  }`;

// lines one pixel wide at any distance; where they would run together they give way to the wider ones
const fragmentShader = `
  uniform vec3 color;
  uniform vec3 centre;
  uniform float cell;
  uniform float reach;
  uniform float strength;
  varying vec3 vWorld;
  float lines( vec2 at, float size ) {
    vec2 place = at / size;
    vec2 width = fwidth( place );
    vec2 near = abs( fract( place - 0.5 ) - 0.5 ) / max( width, vec2( 1e-6 ) );
    vec2 line = ( 1.0 - min( near, 1.0 ) ) * ( 1.0 - smoothstep( 0.12, 0.45, width ) );
    return max( line.x, line.y );
  }
  void main() {
    vec2 at = vWorld.xz;
    float fade = 1.0 - smoothstep( 0.25, 1.0, distance( at, centre.xz ) / reach );
    float grid = max( 0.55 * lines( at, cell ), lines( at, cell * 5.0 ) );
    gl_FragColor = vec4( color, grid * fade * strength );
    #include <colorspace_fragment>
  }`;

export class Ground {
  readonly group = new Group();
  private readonly grid: Mesh<PlaneGeometry, ShaderMaterial>;
  private readonly shade: Mesh<PlaneGeometry, ShadowMaterial>;
  private strength = [0.12, 0.22]; // of the lines on the page, and in a picture

  constructor() {
    const plane = new PlaneGeometry(1, 1).rotateX(-Math.PI / 2);
    const grid = new ShaderMaterial({
      vertexShader,
      fragmentShader,
      transparent: true,
      depthWrite: false,
      uniforms: { color: { value: null }, centre: { value: new Vector3() }, cell: { value: 1 }, reach: { value: 1 }, strength: { value: 0.16 } },
    });
    this.grid = new Mesh(plane, grid);
    // pictures are mixed in linear light, where the same share of a colour looks quite different
    this.grid.onBeforeRender = (renderer) => (grid.uniforms.strength.value = this.strength[renderer.getRenderTarget() && !renderer.xr.enabled ? 1 : 0]);
    this.shade = new Mesh(plane, new ShadowMaterial({ transparent: true, depthWrite: false, opacity: 0.14 }));
    this.shade.receiveShadow = true;
    // under everything that is see-through too
    this.shade.renderOrder = -2;
    this.grid.renderOrder = -1;
    this.group.name = 'ground';
    this.group.add(this.shade, this.grid);
  }

  get level(): number {
    return this.group.position.y;
  }

  /// Lies down under a box, with a grid in steps that suit its size.
  fit(box: Box3): void {
    this.group.visible = !box.isEmpty();
    if (box.isEmpty()) return;
    const size = box.getSize(new Vector3());
    const wide = Math.max(size.x, size.z, 1);
    const { uniforms } = this.grid.material;
    box.getCenter(uniforms.centre.value);
    // a tenth of the model's width, rounded to 1, 5, 25 … metres
    uniforms.cell.value = 5 ** Math.max(0, Math.round(Math.log(wide / 25) / Math.log(5)));
    uniforms.reach.value = wide * 3;
    this.group.position.set(uniforms.centre.value.x, box.min.y - Math.max(0.005, wide * 2e-4), uniforms.centre.value.z);
    this.group.scale.set(wide * 6, 1, wide * 6);
    this.group.updateMatrixWorld(true);
  }

  paint(line: Color, dark: boolean): void {
    this.grid.material.uniforms.color.value = line;
    this.strength = dark ? [0.11, 0.023] : [0.12, 0.22];
    this.shade.material.opacity = dark ? 0.3 : 0.13;
  }

  dispose(): void {
    this.grid.geometry.dispose();
    this.grid.material.dispose();
    this.shade.material.dispose();
  }
}
