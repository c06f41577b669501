import type { ToolDescriptor, ToolRisk } from '#bridge';

/** A descriptor as its tool declares it. */
export type DescriptorInput = Omit<ToolDescriptor, 'mutates' | 'lazy' | 'tags'> & Partial<ToolDescriptor>;

const CHANGING_RISKS: ToolRisk[] = ['write', 'destructive'];
const EXCLUSIVE_RISKS: ToolRisk[] = [...CHANGING_RISKS, 'secret'];

export function completeDescriptor(input: DescriptorInput): ToolDescriptor {
  const { lazy = false, mutates = input.risks.some((risk) => CHANGING_RISKS.includes(risk)) } = input;
  const tags: string[] = [input.providerKind, ...input.risks];
  if (input.requiresApproval) tags.push('approval-required');
  if (input.parallelizable) tags.push('parallelizable');
  if (lazy) tags.push('lazy');
  if (mutates) tags.push('mutates');
  // Every round does this for each MCP tool, and adding fields to a spread copy is many times slower.
  return Object.assign({}, input, { lazy, mutates, tags: input.tags ?? tags });
}

/** Whether a call of the tool may run at the same time as its neighbours. */
export function isParallelizableDescriptor(descriptor: ToolDescriptor | undefined): boolean {
  return (
    descriptor?.parallelizable === true &&
    !descriptor.requiresApproval &&
    !descriptor.risks.some((risk) => EXCLUSIVE_RISKS.includes(risk))
  );
}

/** Plan mode refuses these tools. */
export function isMutatingDescriptor(descriptor: ToolDescriptor | undefined): boolean {
  return descriptor?.mutates === true;
}
