import { afterAll, afterEach, vi } from 'vitest';
import { removeTempFolders } from './temp';

afterEach(() => void vi.useRealTimers());
afterAll(removeTempFolders);
