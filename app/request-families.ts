import { declarationsOf, exposed, unexposed } from '#bridge';
import { desktop } from '#platform';
import { handle } from '#services/base';

/** Some families do more than register, so the order matters. */
const REQUEST_FAMILIES: (() => void)[] = [];

export function registerAllIpcHandlers(): void {
  for (const register of REQUEST_FAMILIES) register();
  answerUnbuiltRequests();
}

function answerUnbuiltRequests(): void {
  for (const declaration of declarationsOf({ exposed, unexposed })) {
    if (declaration.kind !== 'request' || desktop().requests.isHandled(declaration.channel)) continue;
    handle<unknown[], unknown>(declaration, () => {
      throw new Error(`${declaration.channel} is not built yet`);
    });
  }
}
