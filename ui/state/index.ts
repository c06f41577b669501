export * from './drafts';
export * from './nav-history';
export * from './request';
export * from './toasts';
