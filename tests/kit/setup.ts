import { afterAll, afterEach, vi } from 'vitest';
import { removeTempFolders } from './temp';

// No test downloads an embedding model, nor does a program that it starts.
process.env.HF_ENDPOINT = 'http://127.0.0.1:9';
// A sign-in with GitHub takes any free port, since test files run side by side.
process.env.OSKAVEL_GITHUB_CALLBACK_PORTS = '0';

afterEach(() => void vi.useRealTimers());
afterAll(removeTempFolders);
