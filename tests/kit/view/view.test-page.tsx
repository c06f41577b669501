/*
 * Puts what happens to the page into one exported store, which a test can read from outside: the
 * answers to its project requests, pushed warnings, and an Enter that falls within composing.
 */
import '@fontsource-variable/inter';
import { lazy, Suspense } from 'react';
import { createRoot } from 'react-dom/client';
import { create } from 'zustand';

export const useNotes = create(() => ({ notes: [] as string[] }));

const note = (text: string) => useNotes.setState(({ notes }) => ({ notes: [...notes, text] }));
const Later = lazy(() => import('./fixtures/later'));

async function createProject(name: string): Promise<void> {
  const answer = await window.api.projects.create({ name });
  note(answer.success ? `created ${answer.data.name}` : answer.error);
}

window.api.app.onWarning(({ message }) => note(message));

createRoot(document.getElementById('root')!).render(
  <Suspense>
    <input
      aria-label="Name"
      onKeyDown={({ key, nativeEvent, currentTarget }) => {
        if (key !== 'Enter') return;
        // This Enter belongs to the input method, so the unfinished text must not become a
        // project.
        if (nativeEvent.isComposing) note('Enter while composing');
        else void createProject(currentTarget.value);
      }}
    />
    <Later />
  </Suspense>,
);
