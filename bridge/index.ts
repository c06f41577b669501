export * from './declare';
export * from './exposed';
export * from './namespaces';
export * from './records/common';
export * from './records/tools';
export * from './unexposed';
