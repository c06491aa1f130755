/*
 * Gives the help title and introduction, checked against HelpDocument without widening.
 */
import type { HelpDocument } from '../../../../shell/addons/api';

export default {
  title: 'Garden benches',
  intro: 'Add a bench in the Add-ons tab. Each stands one metre beside the last.',
} satisfies HelpDocument;
