/*
 * Adds a command that shows the imported word and the module's own address.
 */
import { hello } from './words.js';

export function activate(api) {
  api.commands.add('greet', () => api.status(`${hello} from ${import.meta.url}`), { label: 'Greet' });
}
