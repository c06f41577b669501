/*
 * Checks what becomes of turns that a crash, a restart or a failed write leaves stored as running.
 * The tests start a turn, swap the desktop to imitate a second process over the same data, or make
 * updates of a table fail, and then compare the stored statuses. Whether the turn-control handlers
 * are registered matters: that separates the program that may recover turns from a headless run
 * that may not.
 */
import { existsSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { chat, turn } from '#bridge';
import { installDesktop } from '#platform';
import { createConversation } from '#services/conversations';
import { closeDb, dbPath } from '#services/db';
import { createFakeDesktop } from '#tests/fakes/desktop';
import { tempFolder } from '#tests/temp';
import { finalizeTurn } from '../control/finalize';
import { refuseUpdates, useTask, VISION_MODEL } from '../control/fixtures/task';
import { registerTurnControlHandlers } from '../control/handlers';
import { recoverTurnControlOnStartup } from './recovery';
import { turnRuntimeRegistry } from './registry';
import { listTurns } from './turns';

const task = useTask();
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

const turnStatuses = (conversationId = task.id) => listTurns(conversationId).map(({ status }) => status);

/** Another process over the same data, which knows nothing of this one's runtimes. */
function startAnotherRun(userData = task.desktop.userData): void {
  closeDb();
  installDesktop(createFakeDesktop(userData));
}

// A new folder holds no database yet, so the file would exist afterwards if registering had opened
// it.
test('registering the requests does not open the database', () => {
  startAnotherRun(tempFolder());
  registerTurnControlHandlers();
  expect(existsSync(dbPath())).toBe(false);
});

test('a recovery that failed at the start is made up for once, before the first new turn', async () => {
  task.start();
  await task.steer('steer');
  startAnotherRun();
  registerTurnControlHandlers();
  const allow = refuseUpdates('turn_followups');
  // The failure comes before the run is marked as recovered, which leaves the recovery due.
  expect(recoverTurnControlOnStartup).toThrow('disk is full');
  allow();

  const conversationId = createConversation(VISION_MODEL).id;
  // Registering a turn for an unrelated conversation makes up for the recovery first. The explicit
  // call after it must do nothing: a second pass would take every running row, the new turn's
  // included.
  turnRuntimeRegistry.register({ conversationId, correlationId: 'new' });
  recoverTurnControlOnStartup();

  expect([turnStatuses(), turnStatuses(conversationId)]).toEqual([['recovered'], ['running']]);
  expect(task.statuses()).toEqual(['recovered']);
});

test('a headless run leaves the turns of the running program alone', () => {
  task.start();
  startAnotherRun();
  // No handlers are registered in this run, so the old row is not recovered and the insertion of a
  // second running turn fails on it.
  expect(() => task.start()).toThrow('UNIQUE constraint failed');
  expect(turnStatuses()).toEqual(['running']);
});

test('a settlement that cannot be written is announced, and does not block the task', async () => {
  // A second running turn shows that the later recovery is confined to the orphan of one task.
  const otherTask = createConversation(VISION_MODEL).id;
  turnRuntimeRegistry.register({ conversationId: otherTask, correlationId: 'other' });
  const runtime = task.start();
  await task.steer('steer');
  const allow = [refuseUpdates('conversation_turns'), refuseUpdates('turn_followups')];
  const dispatchQueue = vi.fn();

  const result = finalizeTurn({ runtime, status: 'completed', model: VISION_MODEL, dispatchQueue });

  expect(result).toEqual({ settled: false, recoveredFollowUps: 0 });
  expect(dispatchQueue).not.toHaveBeenCalled();
  expect(task.desktop.received(chat.onTurnSettled)).toMatchObject([{ status: 'completed', persisted: false }]);
  expect(await task.desktop.call(turn.getState, task.id)).toMatchObject({ activeTurn: null, orphaned: true });

  for (const undo of allow) undo();
  // The runtime was settled in memory despite the failed write, so the registry lets a new turn
  // start, and the row left running is recovered just before.
  task.start();
  expect([turnStatuses(), turnStatuses(otherTask)]).toEqual([['recovered', 'running'], ['running']]);
  expect(task.statuses()).toEqual(['recovered']);
});
