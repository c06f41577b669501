// The real interface, with its stores in reach.

import '../../main';

export * from '#ui/state';
