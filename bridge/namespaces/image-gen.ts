/*
 * Reads, sets and tests the image generation provider over named request channels.
 */
import { request } from '../declare';
import type { ImageGenOptions, ImageGenProviderSnapshot, ImageGenTestResult } from '../records/web-services';

/**
 * The optional opts still counts as an argument, hence the 2 on setProvider.
 */
export const imageGen = {
  setProvider: request<[provider: string, opts?: ImageGenOptions], ImageGenProviderSnapshot>('imageGen:setProvider', 2),
  getProvider: request<[], ImageGenProviderSnapshot>('imageGen:getProvider', 0),
  test: request<[], ImageGenTestResult>('imageGen:test', 0),
};
