// What the editor writes into a script, and what it can tell of one without running it.

export function workflowScaffold(name = 'new-workflow'): string {
  return `export const meta = {
  name: '${name}',
  description: 'Describe what this workflow does.',
  phases: [
    { title: 'Plan', detail: 'Choose the agents and inputs' },
    { title: 'Run', detail: 'Collect agent outputs' }
  ]
}

phase('Plan')
log('Preparing workflow')

phase('Run')
const result = await agent('Summarize the current task and return the next concrete step.', {
  label: 'first-pass',
  agentType: 'general',
  model: 'cheap'
})

return { result }
`;
}

export const AGENT_SNIPPET = `
const reply = await agent('Prompt', { label: 'agent-1', agentType: 'general', model: 'cheap' })
`;

export interface DryRun {
  /** In the order of the text. */
  calls: { kind: 'agent' | 'workflow'; index: number; preview: string }[];
  warnings: string[];
}

const WARNINGS: [RegExp, string][] = [
  [/\bMath\.random\s*\(/, 'Math.random() will be stubbed in dry-run mode.'],
  [/\bDate\.now\s*\(/, 'Date.now() will be fixed in dry-run mode.'],
];

/** It only reads the text, so a call in a comment or a string counts too. */
export function dryRunWorkflowSource(script: string): DryRun {
  return {
    calls: [...script.matchAll(/\b(agent|workflow)\s*\(/g)].map(({ 1: name, index }) => ({
      kind: name === 'agent' ? 'agent' : 'workflow',
      index,
      preview: previewAround(script, index),
    })),
    warnings: WARNINGS.filter(([call]) => call.test(script)).map(([, warning]) => warning),
  };
}

function previewAround(script: string, position: number): string {
  return script
    .slice(Math.max(0, position - 40), position + 140)
    .replace(/\s+/g, ' ')
    .trim();
}
