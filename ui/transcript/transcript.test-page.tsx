// The real interface, with its stores in reach.

import '../main';

export { flushSync } from 'react-dom';
export * from '#ui/state';
export { scrollToChapter } from './list/scroll-to-chapter';
