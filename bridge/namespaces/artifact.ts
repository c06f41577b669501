import { request } from '../declare';
import type {
  AcceptedArtifactEdit,
  ArtifactAnnotation,
  ArtifactAnnotationInput,
  ArtifactEditInput,
  ArtifactEditProposal,
  ArtifactWithProposals,
} from '../records/artifacts';
import type { Bounds } from '../records/common';

export const artifact = {
  read: request<[artifactId: string, revision?: number], ArtifactWithProposals>('artifact:read', 2),
  proposeEdit: request<[input: ArtifactEditInput], ArtifactEditProposal>('artifact:proposeEdit', 1),
  acceptEdit: request<[proposalId: string], AcceptedArtifactEdit>('artifact:acceptEdit', 1),
  rejectEdit: request<[proposalId: string], ArtifactEditProposal>('artifact:rejectEdit', 1),
  annotate: request<[input: ArtifactAnnotationInput], ArtifactAnnotation>('artifact:annotate', 1),
  render: request<[type: string, content: string, options?: { preview?: boolean }], { artifactId: string | null }>(
    'artifact:render',
    3,
  ),
  hide: request<[], null>('artifact:hide', 0),
  resize: request<[bounds: Bounds], null>('artifact:resize', 1),
  openInWindow: request<[type: string, content: string], null>('artifact:openInWindow', 2),
  openExternal: request<[url: string], null>('shell:openExternal', 1),
  getSource: request<[], string>('artifact:getSource', 0),
  getType: request<[], string>('artifact:getType', 0),
};
