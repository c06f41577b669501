import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const notifications = {
  push: unbuiltRequest<[input: Fields]>('notifications:push', 1),
  onClicked: event<Fields>('notifications:clicked'),
};
