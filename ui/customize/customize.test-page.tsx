// The real interface, with a way to its stores.

import '../main';

export * from '#ui/state';
