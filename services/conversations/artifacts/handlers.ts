/*
 * Connects the artifact bridge calls to reading, editing and annotating, and registers the view's
 * calls along with them. Two calls go through wrappers: a read has its arguments checked and the
 * artifact's proposals added, and a note has its body checked before it is stored.
 */
import {
  type ArtifactActor,
  type ArtifactAnnotation,
  type ArtifactAnnotationInput,
  type ArtifactWithProposals,
  artifact,
} from '#bridge';
import { handle } from '#services/base';
import { registerArtifactViewHandlers } from '../artifact-view/handlers';
import { createArtifactAnnotation } from './annotations';
import { requiredString } from './arguments';
import { validateAnnotationBody } from './content-rules';
import {
  acceptArtifactEditProposal,
  createArtifactEditProposal,
  listArtifactEditProposals,
  rejectArtifactEditProposal,
} from './proposals';
import { readArtifact } from './read';

/** The author of every write from the interface, whomever its input names. */
const LOCAL_USER: ArtifactActor = { actorKind: 'user', actorId: 'local-user' };

export function registerArtifactHandlers(): void {
  handle(artifact.read, readWithProposals, String);
  handle(artifact.proposeEdit, (input) => createArtifactEditProposal(input, LOCAL_USER), String);
  handle(artifact.acceptEdit, (proposalId) => acceptArtifactEditProposal(proposalId, LOCAL_USER), String);
  handle(artifact.rejectEdit, rejectArtifactEditProposal, String);
  handle(artifact.annotate, annotate, String);
  registerArtifactViewHandlers();
}

function readWithProposals(artifactId: string, revision?: number): ArtifactWithProposals {
  // Called only for its throw; the id is wrapped in an object because the check reads a named
  // field.
  requiredString({ artifactId }, 'artifactId');
  // Null and undefined both mean that no revision was chosen; 0, negative numbers and fractions
  // are refused before the lookup.
  if (revision != null && !(Number.isInteger(revision) && revision >= 1)) {
    throw new Error('revision must be a positive integer');
  }
  // Proposals are listed for the artifact, not for the revision read, so an older revision comes
  // with the same list.
  return { ...readArtifact(artifactId, revision), proposals: listArtifactEditProposals(artifactId) };
}

function annotate(input: ArtifactAnnotationInput): ArtifactAnnotation {
  // Has to come first: createArtifactAnnotation trims the body at once, which needs a string, and
  // sets no size limit itself.
  validateAnnotationBody(input.body);
  return createArtifactAnnotation(input, LOCAL_USER);
}
