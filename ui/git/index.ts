export { github } from './github/github';
export { useGitHubStore } from './github/store';
export { type SourceGroups, type SourceItem, useSources } from './sources/use-sources';
