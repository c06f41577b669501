export { navigateTaskHistory } from './history';
export { partitionTaskRows, reconcileTaskRows } from './rows';
export { useSessionsStore } from './store';
