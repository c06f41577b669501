export { approvalDisplayName, approvalProviderLabel, RISK_COLOR } from './approval-labels';
export { useApprovalResponse } from './approval-response';
export { useInlineApprovalsStore } from './approvals';
export { useQuestionsStore } from './questions';
