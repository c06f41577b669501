import type { NativeTool } from '#services/base';
import { artifactAnnotateTool, artifactProposeEditTool, artifactReadTool, artifactUpdateTool } from './revisions';
import { createVisualizationTool, updateVisualizationTool } from './visualizations';

/** In the order of their registration. */
export const artifactTools: NativeTool[] = [
  artifactProposeEditTool,
  createVisualizationTool,
  updateVisualizationTool,
  artifactReadTool,
  artifactUpdateTool,
  artifactAnnotateTool,
];
