/*
 * Declares the requests that choose, read and test the provider for each kind of current
 * information.
 */
import { request } from '../declare';
import type {
  CurrentInfoKind,
  CurrentInfoKindSnapshot,
  CurrentInfoSnapshot,
  CurrentInfoTestResult,
} from '../records/web-services';

/**
 * The optional `opts` counts towards the arity of 3; with 2, a given key would be dropped unsent.
 */
export const currentInfo = {
  /** An `apiKey` of null deletes the provider's key. */
  setProvider: request<
    [kind: CurrentInfoKind, provider: string, opts?: { apiKey?: string | null }],
    CurrentInfoSnapshot
  >('currentInfo:setProvider', 3),
  getProvider: request<[kind?: CurrentInfoKind], CurrentInfoSnapshot | CurrentInfoKindSnapshot>(
    'currentInfo:getProvider',
    1,
  ),
  test: request<[kind: CurrentInfoKind], CurrentInfoTestResult>('currentInfo:test', 1),
};
