/// Pictures in the 3D view, each on its plane: a plan on the floor of its level, a photograph before the front that it
/// shows.

import { BufferAttribute, BufferGeometry, CanvasTexture, DoubleSide, Mesh, MeshBasicMaterial, SRGBColorSpace } from 'three';
import type { Viewer3D } from '../view3d/viewer';

export interface StandingPicture {
  guid: string;
  corners: readonly (readonly number[])[]; // in the scene, from the upper left one clockwise
  opacity: number;
  image: OffscreenCanvas;
}

type PictureMesh = Mesh<BufferGeometry, MeshBasicMaterial>;

export class Pictures3d {
  private readonly meshes = new Map<string, PictureMesh>();

  constructor(private readonly viewer: Viewer3D) {}

  /**
   * Takes the complete list each time: a guid that is missing from it loses its mesh, so an empty
   * list clears the scene.
   */
  show(pictures: readonly StandingPicture[]): void {
    for (const guid of this.meshes.keys()) if (!pictures.some((each) => each.guid === guid)) this.drop(guid);
    for (const { guid, corners, opacity, image } of pictures) {
      let mesh = this.meshes.get(guid);
      // Images are told apart by identity. The same canvas keeps its mesh and texture, and only
      // opacity and corners are renewed; a new guid has no mesh yet and comes through here too.
      if (mesh?.userData.image !== image) {
        this.drop(guid);
        const texture = new CanvasTexture(image);
        texture.colorSpace = SRGBColorSpace;
        texture.anisotropy = this.viewer.renderer.capabilities.getMaxAnisotropy();
        const geometry = new BufferGeometry();
        geometry.setAttribute('uv', new BufferAttribute(new Float32Array([0, 1, 1, 1, 1, 0, 0, 0]), 2));
        // Two triangles share the diagonal from corner 0 to 2, and wind against the clockwise
        // order of the corners.
        geometry.setIndex([0, 3, 2, 0, 2, 1]);
        mesh = new Mesh(geometry, new MeshBasicMaterial({ map: texture, transparent: true, side: DoubleSide, depthWrite: false }));
        mesh.name = 'picture';
        mesh.userData = { image };
        this.meshes.set(guid, mesh);
        this.viewer.scene.add(mesh);
      }
      mesh.material.opacity = opacity;
      mesh.geometry.setAttribute('position', new BufferAttribute(new Float32Array(corners.flat()), 3));
      // three.js culls by a stored sphere, which new positions alone do not renew.
      mesh.geometry.computeBoundingSphere();
    }
    this.viewer.render();
  }

  /**
   * Leaving the scene frees no graphics memory, so geometry, texture and material are each
   * disposed of. An unknown guid is passed over.
   */
  private drop(guid: string): void {
    const mesh = this.meshes.get(guid);
    if (!mesh) return;
    mesh.removeFromParent();
    mesh.geometry.dispose();
    mesh.material.map?.dispose();
    mesh.material.dispose();
    this.meshes.delete(guid);
  }
}
