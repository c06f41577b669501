export { registerAsyncEventHandlers } from './events/handlers';
export { registerAgentsHandlers } from './identities/handlers';
export { abortTaskWork, shutdownAgentWork } from './live-work';
export { multiAgentRunTool } from './multi-agent/tool';
export { recoverAgentRuns } from './runs/store';
export { agentAdvisorTool } from './strategies/advisor';
export { agentCritiqueTool } from './strategies/critique';
export { agentFanoutTool } from './strategies/fanout';
