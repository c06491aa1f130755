/*
 * Supplies the notes that name the vertical curve kinds carried as parabolas.
 */
import { texts } from '../../../base/texts';

export default texts({
  'ifc.in.al.vcircle': 'Circular vertical curves are carried as parabolic ones.',
  'ifc.in.al.vclothoid': 'Vertical clothoids are carried as parabolic curves.',
});
