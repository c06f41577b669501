import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const notifications = {
  push: request<[input: Fields]>('notifications:push', 1),
  onClicked: event<Fields>('notifications:clicked'),
};
