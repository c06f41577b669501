import { describe, expect, it, vi } from 'vitest';
import { patchSettings, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { getClientForProvider } from './clients';
import { readStreamInactivityMs } from './provider-settings';
import { PROVIDERS } from './provider-table';
import { listAllProviders } from './resolve-provider';

useDatabase();
const provider = useProvider();

const HELLO = [{ role: 'user' as const, content: 'Hello' }];

describe('settings', () => {
  it('lists the valid custom providers after the built-in ones', () => {
    const baseURL = 'HTTP://box/v1';
    const ignoredIds = ['openai', 'GPU-box', '-box', 'x'.repeat(65), 'web_search:brave', 'encryption', 7];
    patchSettings({
      customProviders: [
        { id: 'a', label: 'First', baseURL },
        null,
        ...ignoredIds.map((id) => ({ id, baseURL })),
        { id: 'bare', baseURL: 'box:8000' },
        { id: 'constructor', label: ' ', baseURL, requiresKey: 'yes' },
        { id: 'a', label: ' Second ', baseURL, requiresKey: true },
      ],
    });

    expect(listAllProviders()).toEqual([
      ...PROVIDERS.values(),
      { id: 'a', label: 'Second', baseURL, keyEnv: 'a', docsUrl: '', keyOptional: false },
      { id: 'constructor', label: 'constructor', baseURL, keyEnv: 'constructor', docsUrl: '', keyOptional: true },
    ]);
    expect(getClientForProvider('constructor').apiKey).toBe('local');
    expect(() => getClientForProvider('a')).toThrow('Second API key not configured. Add one in Settings → API Keys.');
    expect(() => getClientForProvider('encryption')).toThrow(
      /^Unknown provider 'encryption'\. Known providers: deepseek, google, .*, lmstudio\.$/,
    );
  });

  it.each([
    [0, 0],
    [-1, 0],
    [1000, 5000],
    [90_000, 90_000],
    ['30000', 60_000],
    [undefined, 60_000],
  ])('reads the inactivity limit %j as %i', (stored, limit) => {
    patchSettings({ streamInactivityMs: stored as number });
    expect(readStreamInactivityMs()).toBe(limit);
  });
});

describe('clients', () => {
  it('keeps one client for each valid address', () => {
    const clientAt = (ollama: string) => {
      patchSettings({ providerBaseUrlOverrides: { ollama } });
      return getClientForProvider('ollama');
    };
    const first = clientAt('http://one/v1');
    expect(clientAt('http://two/v1').baseURL).toBe('http://two/v1');
    expect(clientAt('three/v1').baseURL).toBe('http://127.0.0.1:11434/v1');
    expect(clientAt('http://one/v1')).toBe(first);
  });

  it('joins every base URL to the request path without doubling a slash or losing a segment', async () => {
    const fetched = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json({}));
    const urlOf = async (id: string) => {
      await getClientForProvider(id).chat.completions.create({ model: 'm', messages: HELLO });
      return fetched.mock.lastCall![0];
    };
    for (const { id, baseURL } of PROVIDERS.values()) {
      setKey(id, 'key');
      expect(await urlOf(id)).toBe(baseURL.replace(/\/$/, '') + '/chat/completions');
    }
    patchSettings({ providerBaseUrlOverrides: { groq: 'https://proxy.test/groq/v1/' } });
    expect(await urlOf('groq')).toBe('https://proxy.test/groq/v1/chat/completions');
  });

  it('sends nothing of the OPENAI_* environment to a provider', async () => {
    for (const name of ['API_KEY', 'ADMIN_KEY', 'ORG_ID', 'PROJECT_ID']) vi.stubEnv(`OPENAI_${name}`, 'private');
    vi.stubEnv('OPENAI_BASE_URL', 'http://elsewhere.invalid');
    vi.stubEnv('OPENAI_CUSTOM_HEADERS', 'Authorization: Bearer private\nX-Gateway-Token: private');

    await getClientForProvider('gpu-box').models.list();

    const { headers } = provider.requests[0]!;
    expect(headers.authorization).toBe('Bearer local');
    expect(JSON.stringify(headers)).not.toContain('private');
  });
});
