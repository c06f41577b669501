// The real program, in which the test that started it has a say in every request of the page.
// INSTALL_FOLDER names another folder to serve the built interface from.

import { createDesktop } from '#platform/desktop';
import * as agents from '#services/agents';
import * as base from '#services/base';
import * as conversations from '#services/conversations';
import * as db from '#services/db';
import * as eventLog from '#services/event-log';
import * as settings from '#services/settings';
import { network as webNetwork } from '#services/web';
import { startApplication } from '../../../app/start';
import type { RequestHandler } from '../../../platform/contract';
import { createLink } from '../../../platform/link';
import { askHandler, consultTest, printAddress, pushToPage, runInBackEnd } from './calls';

const desktop = createDesktop();

/** What `inBackEnd` hands to its function. Add the domain that your test needs. */
const domains = { desktop, webNetwork, base, settings, db, eventLog, conversations, agents };
export type Domains = typeof domains;

const { link, connect, receive } = createLink();
connect((text) => process.send!(text));

const handlers = new Map<string, RequestHandler>();
const { handle } = desktop.requests;
desktop.requests.handle = (channel, handler) => {
  handlers.set(channel, handler);
  handle(channel, async (...args) => (await link.call(consultTest, channel, ...args)) ?? handler(...args));
};

const { path } = desktop.app;
desktop.app.path = (name) => (name === 'app' && process.env.INSTALL_FOLDER) || path(name);

link.answer(askHandler, (channel, ...args) => handlers.get(channel)!(...args));
link.answer(pushToPage, (channel, payload) => desktop.windows.main()?.send(channel, payload));
link.answer(printAddress, () => desktop.windows.main()?.loadInterface());
// tsx wraps named functions in `__name`, also those that are sent here.
link.answer(runInBackEnd, (source, argument) =>
  new Function('__name', `return ${source}`)((wrapped: unknown) => wrapped)(domains, argument),
);

await startApplication(desktop);

// Messages wait in the channel until now.
process.on('message', receive);
process.on('disconnect', desktop.app.quit);
