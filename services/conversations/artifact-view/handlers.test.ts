/*
 * Sends artifact requests through the registered handlers and checks what they leave behind:
 * stored revisions, the document on show, windows and temporary files. The two helpers below read
 * the state anew at each call, since a later render may change it.
 */
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { artifact } from '#bridge';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { registerArtifactHandlers } from '../artifacts/handlers';
import { destroyArtifactView } from './view';

const desktop = useDatabase();

beforeEach(() => {
  // A fresh folder for each test lets the last one expect an empty listing.
  desktop.app.paths.temp = tempFolder();
  registerArtifactHandlers();
});

const shownPath = () => desktop.views.documents[0]!.path!;
const lastRendered = async () => [await desktop.call(artifact.getType), await desktop.call(artifact.getSource)];

test('a source is stored once, and shown unless the preview is off', async () => {
  // Without a preview the source is only stored. Hiding and resizing must not bring up a view, and
  // the last type and source stay empty.
  const stored = await desktop.call(artifact.render, 'svg', '<svg/>', { preview: false });
  await desktop.call(artifact.hide);
  await desktop.call(artifact.resize, { x: 0, y: 0, width: 1, height: 1 });
  expect((await desktop.call(artifact.read, stored.artifactId!)).revision.content).toBe('<svg/>');
  expect(desktop.views.documents).toEqual([]);
  expect(await lastRendered()).toEqual(['', '']);

  // The same source again gives the same id.
  expect(await desktop.call(artifact.render, 'svg', '<svg/>')).toEqual(stored);
  // A separate window leaves the last rendered type and source alone.
  await desktop.call(artifact.openInWindow, 'html', '<p>apart</p>');
  expect(await lastRendered()).toEqual(['svg', '<svg/>']);
  expect(readFileSync(shownPath(), 'utf8')).toContain('<svg/>');
  const { options, state } = desktop.windows.all()[1]!;
  expect(options).toEqual({ bridge: false, width: 800, height: 600, title: 'Artifact — html' });
  expect(basename(state.loaded!)).toBe('oskavel-artifact-window.html');
});

test('a type that cannot be stored is still shown, as text', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  // A failed store is logged and answered with a null id, not with a failure, so the display goes
  // on.
  expect(await desktop.call(artifact.render, 'text', '<b>')).toEqual({ artifactId: null });
  expect(warn).toHaveBeenCalledExactlyOnceWith('[artifact] failed to mirror ephemeral source:', expect.any(Error));
  expect(readFileSync(shownPath(), 'utf8')).toContain('<body>&lt;b></body>');
});

test("an artifact's window does not stand in for a closed main window", async () => {
  await desktop.call(artifact.openInWindow, 'html', 'apart');
  // The artifact's window is still open here, and must not be taken for the main one.
  desktop.windows.main()!.close();
  await desktop.call(artifact.render, 'html', 'unseen');
  expect(desktop.views.documents).toEqual([]);
});

test('documents lie in a private folder, which is made again when swept away and removed at the end', async () => {
  await desktop.call(artifact.render, 'html', 'first');
  // Stands for a system that clears its temporary files while the program runs.
  rmSync(dirname(shownPath()), { recursive: true });
  await desktop.call(artifact.render, 'html', 'second');
  // The unescaped dot before the file name matches the path separator of either platform.
  expect(shownPath()).toMatch(/oskavel-artifact-\w+.oskavel-artifact\.html$/);
  // The mask drops the file type bits and keeps the permissions: access for the owner alone.
  expect(statSync(dirname(shownPath())).mode & 0o777).toBe(0o700);

  // Removes the folder, hides the view and clears the last type and source.
  destroyArtifactView();
  expect(readdirSync(desktop.app.paths.temp)).toEqual([]);
  expect(desktop.views.documents).toMatchObject([{ visible: false }]);
  expect(await lastRendered()).toEqual(['', '']);

  // With its parent gone, the private folder cannot be made. `ask` gives the whole answer, so the
  // failure can be compared as a value.
  rmSync(desktop.app.paths.temp, { recursive: true });
  expect(await desktop.ask(artifact.render, 'html', 'third')).toEqual({
    success: false,
    error: expect.stringMatching(/^Error: ENOENT/),
  });
});
