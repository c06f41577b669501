import type { NativeTool } from '#services/base';
import { patchTools } from './patch-tools';
import { detailTools, summaryTool } from './read-tools';
import { reviewTools } from './review-tools';

/** In the order in which models are offered them. */
export const pullRequestTools: NativeTool[] = [summaryTool, ...reviewTools, ...detailTools, ...patchTools];
