/*
 * Tests the settings file and the key store against real files in a temporary data folder,
 * together with the atomic write that both rely on. Calls to `node:fs` go through to the real
 * functions unless a test makes one of them fail, and that lasts until the mocks are reset. The
 * common thread is that a failed read or write must not cost stored data.
 */
import * as fs from 'node:fs';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { userDataPath, writeJsonAtomic } from '#services/base';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { deleteKey, getKey, grantPlaintextConsent, hasKey, hasPlaintextConsent, setKey } from './key-store';
import { getKeysPath } from './keys-file';
import { patchSettings, readSettings, settingsPath, updateSettings } from './settings-file';

// The real file system, watched: permissions cannot keep root from a file, so failures are injected.
vi.mock('node:fs', { spy: true });
// Call counts and injected failures would otherwise leak into the next test.
beforeEach(() => void vi.resetAllMocks());

const desktop = useDatabase();
const contentOf = (path: string) => fs.readFileSync(path, 'utf8');
/**
 * Gives back a function, to be used as a mock's implementation. The code doubles as the message,
 * so `toThrow('EBUSY')` can match it.
 */
const failWith = (code: string) => () => {
  throw Object.assign(new Error(code), { code });
};

describe('an atomic write', () => {
  test('is flushed between writing and renaming', () => {
    writeJsonAtomic(settingsPath(), { a: 1 });
    // Vitest numbers the calls of all mocks in one sequence, so the positions of different
    // functions can be compared.
    const order = [fs.writeFileSync, fs.fsyncSync, fs.renameSync].map(
      (step) => vi.mocked(step).mock.invocationCallOrder[0]!,
    );
    expect(order[0]).toBeLessThan(order[1]!);
    expect(order[1]).toBeLessThan(order[2]!);
    expect(contentOf(settingsPath())).toBe('{\n  "a": 1\n}');
  });

  test('waits briefly for a file in use, then fails and leaves only the old file', () => {
    // Three failures in a row are still overcome by a later attempt; the lasting failure below is
    // not.
    for (let i = 0; i < 3; i++) vi.mocked(fs.renameSync).mockImplementationOnce(failWith('EBUSY'));
    writeJsonAtomic(settingsPath(), { saved: true });
    vi.mocked(fs.renameSync).mockImplementation(failWith('EBUSY'));
    expect(() => writeJsonAtomic(settingsPath(), { saved: false })).toThrow('EBUSY');
    expect(readSettings()).toEqual({ saved: true });
    // The temporary file of the failed write must be gone too.
    expect(fs.readdirSync(desktop.userData)).toEqual(['settings.json']);
  });
});

describe('settings', () => {
  test('a patch replaces top-level members and keeps unknown ones', () => {
    expect(readSettings()).toEqual({});
    updateSettings(() => ({ unknown: 1, modelConfig: { a: {}, b: {} } }));
    // Member `a` disappears because `modelConfig` is replaced whole, while `unknown` is not in the
    // patch and stays.
    patchSettings({ modelConfig: { b: { topP: 1 } } });
    // Changes only the copy that was handed out; the next read must not show it.
    readSettings().unknown = 2;
    expect(readSettings()).toEqual({ unknown: 1, modelConfig: { b: { topP: 1 } } });
  });

  test('the file is parsed once, yet a change from outside is seen even when its time is the same', () => {
    const writeAtSameTime = (path: string, text: string) => {
      fs.writeFileSync(path, text);
      fs.utimesSync(path, 1000, 1000);
    };
    writeAtSameTime(settingsPath(), '{"a":1}');
    expect([readSettings(), readSettings()]).toEqual([{ a: 1 }, { a: 1 }]);
    // The second read needed only a `stat`, as time, size and inode were unchanged.
    expect(fs.readFileSync).toHaveBeenCalledOnce();
    // Same time, but 8 bytes instead of 7, so the size gives the change away.
    writeAtSameTime(settingsPath(), '{"a":22}');
    expect(readSettings()).toEqual({ a: 22 });
    // Now time and size both match the previous file; only the inode differs, because another file
    // is renamed into place.
    writeAtSameTime(userDataPath('other'), '{"a":33}');
    fs.renameSync(userDataPath('other'), settingsPath());
    expect(readSettings()).toEqual({ a: 33 });
  });

  test('a file that cannot be read is neither written over nor remembered as empty', () => {
    updateSettings(() => ({ fontSize: 20 }));
    vi.mocked(fs.readFileSync).mockImplementation(failWith('EMFILE'));
    // `readSettings` turns the failure into an empty answer, but a patch built on that would erase
    // `fontSize`, so `patchSettings` has to throw.
    expect(readSettings()).toEqual({});
    expect(() => patchSettings({ theme: 'light' })).toThrow('EMFILE');
    vi.resetAllMocks();
    expect(readSettings()).toEqual({ fontSize: 20 });
  });

  test('a file that an editor is just saving is not taken for a corrupt one', () => {
    fs.writeFileSync(settingsPath(), '{"a":1}');
    // One empty read, as if the editor had emptied the file and not yet written it. The next read
    // finds the text.
    vi.mocked(fs.readFileSync).mockReturnValueOnce('');
    expect(readSettings()).toEqual({ a: 1 });
    expect(fs.readdirSync(desktop.userData)).toEqual(['settings.json']);
  });

  test('a byte-order mark, which some editors write, does not make the file corrupt', () => {
    fs.writeFileSync(settingsPath(), '\uFEFF{"fontSize": 20}');
    expect(readSettings()).toEqual({ fontSize: 20 });
  });

  // A text cut short, an empty file and valid JSON that is not an object are all treated as
  // corrupt.
  test.each(['{"fontSize": 2', '', '[1]'])('a file holding %j is written over only once it is kept aside', (text) => {
    fs.writeFileSync(settingsPath(), text);
    // The first rename is the one that moves the corrupt file aside. When it fails, the patch must
    // stop before it writes.
    vi.mocked(fs.renameSync).mockImplementationOnce(failWith('EIO'));
    expect(() => patchSettings({ fontSize: 1 })).toThrow('could not be preserved aside');
    patchSettings({ fontSize: 2 });
    expect(readSettings()).toEqual({ fontSize: 2 });
    const kept = fs.readdirSync(desktop.userData).filter((name) => /^settings\.json\.corrupt-\d+$/.test(name));
    expect(kept.map((name) => contentOf(userDataPath(name)))).toEqual([text]);
  });
});

describe('keys', () => {
  const decisions = () => listEvents({ type: 'security.decision', order: 'asc' }).map(({ payload }) => payload);

  test('are stored encrypted and private, and changes are recorded without the value', () => {
    // Starts out readable by everyone, to show that a write narrows the mode of an existing file
    // as well.
    fs.writeFileSync(getKeysPath(), '{}', { mode: 0o644 });
    setKey('openai', 'sk-first');
    setKey('openai', 'sk-second');
    expect(getKey('openai')).toBe('sk-second');
    expect(contentOf(getKeysPath())).not.toMatch(/sk-|plain:/);
    expect(fs.statSync(getKeysPath()).mode & 0o777).toBe(0o600);
    deleteKey('openai');
    // Each plain object inherits a `constructor`, so a lookup that is not limited to own members
    // would report a key here and record a deletion.
    deleteKey('constructor');
    expect([getKey('openai'), hasKey('openai'), hasKey('constructor')]).toEqual([null, false, false]);
    expect(decisions()).toEqual([
      { action: 'key-created', provider: 'openai', outcome: 'persisted', storageMode: 'encrypted' },
      { action: 'key-updated', provider: 'openai', outcome: 'persisted', storageMode: 'encrypted' },
      { action: 'key-deleted', provider: 'openai', outcome: 'deleted' },
    ]);
  });

  test('without secret storage they are stored only after consent', () => {
    setKey('sealed', 'a');
    desktop.secrets.unlocked = false;
    const before = contentOf(getKeysPath());
    expect(() => setKey('sealed', 'b')).toThrow("Refusing to write 'sealed' key as plaintext");
    expect(contentOf(getKeysPath())).toBe(before);
    // The entry was encrypted while storage was unlocked: it is still there, but cannot be read
    // now.
    expect([getKey('sealed'), hasKey('sealed')]).toEqual([null, true]);

    grantPlaintextConsent();
    // The second consent adds nothing: `granted` is expected once.
    grantPlaintextConsent();
    setKey('openai', 'sk-1');
    expect(JSON.parse(contentOf(getKeysPath())).openai).toBe('plain:sk-1');
    expect(decisions().map(({ outcome }) => outcome)).toEqual([
      'persisted',
      'refused-no-consent',
      'granted',
      'persisted',
    ]);
  });

  test('a plain entry of an earlier run can be read and renewed, but is no consent for others', () => {
    desktop.secrets.unlocked = false;
    fs.writeFileSync(getKeysPath(), '{"github-access-token":"plain:old"}');
    expect(getKey('github-access-token')).toBe('old');
    setKey('github-access-token', 'new');
    // The option covers this one call; `hasPlaintextConsent` stays false and the next new name is
    // refused.
    setKey('allowed', 'once', { allowPlaintext: true });
    expect([getKey('github-access-token'), getKey('allowed'), hasPlaintextConsent()]).toEqual(['new', 'once', false]);
    expect(() => setKey('github-app-private-key', 'pem')).toThrow('plaintext');
  });

  test('none is lost while the file cannot be read', () => {
    setKey('a', '1');
    setKey('b', '2');
    vi.mocked(fs.readFileSync).mockImplementation(failWith('EACCES'));
    // Reading answers null, but both changes throw, since they would write back a map without the
    // stored keys.
    expect(getKey('a')).toBeNull();
    expect(() => setKey('c', '3')).toThrow('EACCES');
    expect(() => deleteKey('a')).toThrow('EACCES');
    vi.resetAllMocks();
    expect(['a', 'b', 'c'].map(getKey)).toEqual(['1', '2', null]);
  });

  test('an entry that cannot be decrypted reads as none, and stays', () => {
    fs.writeFileSync(getKeysPath(), '{"foreign":"AAAA"}');
    // Saving one key rewrites the whole file, so the undecryptable entry has to be carried along.
    setKey('own', 'x');
    expect([getKey('foreign'), hasKey('foreign')]).toEqual([null, true]);
  });
});
