import { request } from '../declare';

export const clipboard = {
  writeText: request<[text: string]>('clipboard:writeText', 1),
};
