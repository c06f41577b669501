// A page that shows nothing and notes what it is told of workflows and of errors.

import type { WorkflowProgressEvent } from '#bridge';

export const progress: WorkflowProgressEvent[] = [];
export const errors: unknown[] = [];

window.api.workflows.onProgress((event) => progress.push(event));
window.api.app.onError((error) => errors.push(error));

// What opens the database at the start waits until the page has had its first answer.
void window.api.settings.get();
