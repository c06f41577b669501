import type { Fields } from './common';

export type ToolRisk = 'read' | 'write' | 'network' | 'destructive' | 'secret' | 'sandboxBypass';

/** What the user's rules and the model are told about a tool. */
export interface ToolDescriptor {
  id: string;
  name: string;
  title: string;
  description: string;
  providerKind: 'native' | 'mcp';
  providerId: string;
  inputSchema: Fields;
  risks: ToolRisk[];
  requiresApproval: boolean;
  enabled: boolean;
  selfApproves?: boolean;
  parallelizable?: boolean;
  mutates: boolean;
  lazy: boolean;
  transcriptHidden?: boolean;
  tags: string[];
}
