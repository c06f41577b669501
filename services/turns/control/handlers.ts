/*
 * Connects the bridge's channels for turn control, notifications and messages between sessions to
 * the functions that do the work. Most of these take the request as it came and are handed
 * straight to `handle`. Steering and queueing share one submit path and differ only in the mode
 * passed to it.
 */
import { notifications, sessions, sessionsMessaging, turn } from '#bridge';
import { handle, push } from '#services/base';
import { listFollowUps } from '../ledger/follow-ups';
import { claimTurnLedger } from '../ledger/recovery';
import { requireId } from '../ledger/refusal';
import { interruptTurn } from './interrupt';
import { deleteFollowUp, reorderFollowUps, sendFollowUpNow, updateFollowUp } from './manage';
import { pushNotification } from './notifications';
import { submitFollowUp } from './submit';
import { listActiveSessions, sendSessionMessage } from './task-delivery';
import { getTurnState } from './turn-state';

/** Does not open the database: when that fails, there must be a window to say so. */
export function registerTurnControlHandlers(): void {
  // Comes before the channels are registered, so that no request from them can reach the ledger
  // ahead of the claim.
  claimTurnLedger();
  handle(turn.interrupt, interruptTurn);
  handle(turn.steer, (request) => submitFollowUp('steer', request));
  handle(turn.queue, (request) => submitFollowUp('queue', request));
  // The request is a bare id here, so it is checked on the spot.
  handle(turn.listFollowups, (id) => listFollowUps(requireId(id, 'conversationId')));
  handle(turn.getState, (id) => getTurnState(requireId(id, 'conversationId')));
  handle(turn.updateFollowup, updateFollowUp);
  handle(turn.reorderFollowups, reorderFollowUps);
  handle(turn.sendFollowupNow, sendFollowUpNow);
  handle(turn.deleteFollowup, deleteFollowUp);
}

export function registerNotificationsHandlers(): void {
  handle(notifications.push, pushNotification);
}

export function registerSessionsMessagingHandlers(): void {
  handle(sessions.listActive, listActiveSessions);
  // The push follows the send, so a send that throws announces nothing. Listeners and caller get
  // the same message.
  handle(sessionsMessaging.sendMessage, (request) => {
    const message = sendSessionMessage(request);
    push(sessionsMessaging.onIncoming, message);
    return message;
  });
}
