// The real interface, with a way in for what no control can open or show.

import '../../main';

export { confirmAction } from '#ui/kit';
export * from '#ui/state';
