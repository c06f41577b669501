/*
 * Collects the name, description and path of a new project and creates it through the projects
 * store. Submitting validates the name against the projects known at that moment, then awaits the
 * store. A success shows a toast and closes the dialog; a failure leaves it open with the input
 * intact.
 */
import { useState } from 'react';
import { Banner, FormDialog, TextArea, TextField } from '#ui/kit';
import { toast, useProjectsStore } from '#ui/state';
import { MAX_PROJECT_NAME_LENGTH, validateCreateProjectInput } from './names';

export function NewProjectModal({ open, onClose }: { open: boolean; onClose(): void }) {
  // The form is unmounted while closed, so each opening starts with empty fields and no errors.
  return open ? <NewProjectForm onClose={onClose} /> : null;
}

function NewProjectForm({ onClose }: { onClose(): void }) {
  const [name, setName] = useState('');
  const [description, setDescription] = useState('');
  const [path, setPath] = useState('');
  const [errors, setErrors] = useState<string[]>([]);
  const [submitting, setSubmitting] = useState(false);

  async function submit() {
    // Read at submit time and not subscribed to, so the duplicate check uses the current list.
    const { projects, createProject } = useProjectsStore.getState();
    const check = validateCreateProjectInput({ name }, projects);
    // Set even when the list is empty, which clears errors left from an earlier attempt.
    setErrors(check.errors);
    if (!check.valid) return;

    setSubmitting(true);
    // A blank path or description is passed as null, not as an empty string.
    const project = await createProject(name.trim(), path.trim() || null, description.trim() || null);
    setSubmitting(false);
    if (!project) return setErrors(['Failed to create project. Please try again.']);
    toast.success(`Project "${project.name}" created`);
    onClose();
  }

  function editName(text: string) {
    setName(text);
    // The errors concern the name as it was submitted, so they go as soon as it is edited.
    setErrors([]);
  }

  // The error texts double as React keys, so messages shown together must differ.
  return (
    <FormDialog
      aria-label="New project"
      title="New Project"
      closeLabel="Close"
      width={448}
      submitText={submitting ? 'Creating...' : 'Create Project'}
      canSubmit={name.trim() !== ''}
      busy={submitting}
      onSubmit={submit}
      onClose={onClose}
    >
      {errors.length > 0 && (
        <Banner tone="error" aria-live="polite">
          {errors.map((error) => (
            <p key={error} className="break">
              {error}
            </p>
          ))}
        </Banner>
      )}
      <TextField
        autoFocus
        required
        label={
          <>
            Project name{' '}
            <span className="toned" data-tone="error" aria-hidden="true">
              *
            </span>
          </>
        }
        placeholder="My Project"
        maxLength={MAX_PROJECT_NAME_LENGTH}
        value={name}
        onChange={editName}
      />
      <TextArea
        label="Description"
        placeholder="Optional description..."
        rows={2}
        style={{ resize: 'none' }}
        value={description}
        onChange={setDescription}
      />
      <TextField label="Local path" placeholder={'C:\\Users\\...'} value={path} onChange={setPath} />
    </FormDialog>
  );
}
