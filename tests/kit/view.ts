import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest';
import { chat, conversation, settings } from '#bridge';
import { type ScriptedProvider, startScriptedProvider } from '../provider/server';
import { startView, type View, type ViewOptions } from './view/start';

export { hold } from '../provider/server';

/**
 * One program and one browser for all tests of the file, or of the `describe` around the call. Each test gets a new
 * browser profile and a new scripted provider, whose model is the active one; the back end's data stays.
 * A test fails when it leaves anything in `problems`.
 */
export function useView<Exported = unknown>(options?: ViewOptions) {
  const view = {} as View<Exported> & { provider: ScriptedProvider };

  beforeAll(async () => {
    Object.defineProperties(view, Object.getOwnPropertyDescriptors(await startView<Exported>(options)));
  });
  beforeEach(async ({ onTestFailed, onTestFinished }) => {
    onTestFailed(() => console.log(`The back end printed:\n${view.output()}`));
    onTestFinished(async () => {
      const problems = [...view.problems];
      await view.reset();
      await view.provider.close();
      expect(problems, 'problems in the page').toEqual([]);
    });
    view.provider = await startScriptedProvider({ strict: true });
    await view.call(settings.set, view.provider.settings);
  });
  afterAll(() => view.stop?.());
  return view;
}

/** A turn that outlived its provider would fail into the next test's page. */
export function cancelTurnsAfterEach(view: Pick<View<unknown>, 'call'>): void {
  afterEach(async () => {
    for (const { id } of await view.call(conversation.list)) await view.call(chat.cancel, id);
  });
}
