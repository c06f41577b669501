/*
 * Defines the four tools through which a model can act outside its own turn: on the user's
 * desktop, on another task or on another conversation. Each definition pairs what the model reads,
 * a description and an input schema, with a handler that passes the arguments on to the
 * notification or delivery code and returns the result as JSON text. Where a sender matters, its
 * id comes from the handler's second argument, the call's context, and not from the model's input.
 * The flags for risk, approval and mutation are plain data here; no handler checks them.
 */
import type { Fields, NotificationRequest } from '#bridge';
import { nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { pushNotification } from './notifications';
import { interruptTask, sendSessionMessage, sendToTask, type TaskMessage } from './task-delivery';

export const pushNotificationTool = nativeTool<NotificationRequest>(
  {
    name: 'push_notification',
    title: 'Push notification',
    description:
      'Show an operating-system notification to the user. It may carry a deep link, such as "conversation:<id>", ' +
      'which opens when the user clicks it.',
    inputSchema: objectSchema(
      {
        title: text('The title of the notification.'),
        body: text('The body text of the notification.'),
        deepLink: text('What a click opens, such as "conversation:<id>".'),
      },
      ['title', 'body'],
    ),
    risks: ['write'],
    requiresApproval: false,
  },
  (request) => JSON.stringify(pushNotification(request)),
);

/**
 * The schema requires only what both modes need. Since expectedTurnId applies to Steer alone, it
 * stays optional here, and a steer without it still fits the schema. The handler takes
 * targetTaskId out of the arguments, so the remaining fields form the TaskMessage that sendToTask
 * receives beside the target and the sender.
 */
export const sendToTaskTool = nativeTool<TaskMessage & { targetTaskId: string }>(
  {
    name: 'send_to_task',
    title: 'Send to task',
    description:
      'Send text to another task. Queue is durable delivery to its next turn. Steer targets its exact active ' +
      'regular turn and needs expectedTurnId. A rejection never turns one mode into the other.',
    inputSchema: objectSchema(
      {
        targetTaskId: text('The id of the target task.'),
        body: text('The text to deliver.'),
        mode: { ...text('The delivery mode.'), enum: ['queue', 'steer'] },
        expectedTurnId: text("The id of the target's active turn; only for Steer."),
        targetAgentRunId: text('Optionally, a steerable child run of that turn.'),
        clientUserMessageId: text('Optionally, an id under which a retry is not delivered twice.'),
      },
      ['targetTaskId', 'body', 'mode'],
    ),
    risks: ['write'],
    requiresApproval: false,
    mutates: true,
  },
  ({ targetTaskId, ...message }, { conversationId }) =>
    JSON.stringify(sendToTask(targetTaskId, message, conversationId)),
);

/**
 * Of these tools, this is the one that asks for approval and counts as destructive. Unlike
 * send_to_task it makes expectedTurnId required, because an interruption has no mode that could do
 * without a turn.
 */
export const interruptTaskTool = nativeTool<{ targetTaskId: string; expectedTurnId: string }>(
  {
    name: 'interrupt_task',
    title: 'Interrupt task',
    description:
      'Interrupt one exact active turn of a task. Needs the current expectedTurnId. Does not kill terminals or ' +
      'background processes.',
    inputSchema: objectSchema(
      {
        targetTaskId: text('The id of the target task.'),
        expectedTurnId: text('The exact id of its active turn.'),
      },
      ['targetTaskId', 'expectedTurnId'],
    ),
    risks: ['write', 'destructive'],
    requiresApproval: true,
    mutates: true,
  },
  ({ targetTaskId, expectedTurnId }) => JSON.stringify(interruptTask(targetTaskId, expectedTurnId)),
);

export const sendToSessionTool = nativeTool<{ targetSessionId: string; body: string }>(
  {
    name: 'send_to_session',
    title: 'Send to session',
    description: 'Send a note to another conversation. It shows up there on its next model turn.',
    inputSchema: objectSchema(
      {
        targetSessionId: text('The id of the target conversation.'),
        body: text('The text to deliver.'),
      },
      ['targetSessionId', 'body'],
    ),
    risks: ['write'],
    requiresApproval: false,
  },
  ({ targetSessionId, body }, { conversationId }) => {
    // A throw here skips the answer below, so "sent: true" is reported only after
    // sendSessionMessage has returned an id.
    const { id } = sendSessionMessage({ targetSessionId, body, fromSessionId: conversationId });
    return JSON.stringify({ sent: true, id, targetSessionId });
  },
);

/**
 * Builds a new object for each call, which lets the mode field above spread it and add its enum.
 */
function text(description: string): Fields {
  return { type: 'string', description };
}
