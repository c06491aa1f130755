/// The page's one module: Halvyn and the look that all applications share.

import '../shell/look/look.css';
import { init } from '../bim/app/halvyn';
import { builtInAddons } from './addons';

init(builtInAddons());
