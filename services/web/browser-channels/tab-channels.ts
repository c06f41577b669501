/*
 * Connects the bridge's browser requests to the functions of the tabs module. Requests that return
 * data, such as a new tab's id or an owner's tab list, go straight to handle, and the others go
 * through perform, which runs the action and then answers true.
 */
import { browser, type Request } from '#bridge';
import { handle } from '#services/base';
import * as tabs from '../tabs/tabs';

export function registerTabChannels(): void {
  perform(browser.setOwner, (args) => {
    // Null is a valid owner, while undefined is refused, and so are missing arguments.
    if (args?.ownerId !== null && typeof args?.ownerId !== 'string') throw new Error('A task owner is required.');
    tabs.setOwner(args.ownerId);
  });
  handle(browser.newTab, async (args) => ({ id: (await tabs.newTab(args?.url, args?.ownerId)).id }));
  handle(browser.listTabs, (args) => ({
    tabs: tabs.listTabs(args?.ownerId),
    activeTabId: tabs.getActiveTabId(args?.ownerId),
  }));
  perform(browser.closeTab, ({ id }) => tabs.closeTab(id));
  perform(browser.setActiveTab, ({ id }) => tabs.setActiveTab(id));
  perform(browser.navigate, ({ id, url }) => tabs.navigate(id, url));
  perform(browser.back, ({ id }) => tabs.goBack(id));
  perform(browser.forward, ({ id }) => tabs.goForward(id));
  perform(browser.reload, ({ id }) => tabs.reload(id));
  perform(browser.setBounds, tabs.setBounds);
  // Missing arguments count as not visible.
  perform(browser.setVisible, (args) => tabs.setVisible(Boolean(args?.visible), args?.ownerId));
}

/** For the requests that answer nothing but true. */
function perform<Args>(request: Request<[Args], true, [Args]>, action: (args: Args) => void): void {
  handle<[Args], true>(request, (args) => {
    // What the action returns is neither awaited nor passed on; if it throws, true is not reached.
    action(args);
    return true;
  });
}
