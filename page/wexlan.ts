/// Wexlan's one module: the modeller and the look that all applications share.

import '../shell/look/look.css';
import { init } from '../modeller/app/install';

init();
