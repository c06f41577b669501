export * from './channels';
export * from './native-tool';
export * from './paths';
export * from './slot';
export * from './text';
export * from './values';
