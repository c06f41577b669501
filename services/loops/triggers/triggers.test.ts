/*
 * Tests cron parsing, its wording, the search for the next firing, and the reading and timing of
 * triggers. Most cases are tables of input and expected result. The cron searches depend on the
 * machine's time zone, so those tests set TZ before they make or read a local date. The trigger
 * times are plain numbers of milliseconds with a fixed now.
 */
import { describe, expect, test, vi } from 'vitest';
import { cronError, nextFireAfter } from './cron';
import { describeCron } from './describe-cron';
import { parseAutomationTrigger, parseStoredAutomationTrigger, serializeAutomationTrigger } from './parse';
import { initialNextRunAt, nextRunAfterSettlement, retryAt } from './times';

describe('cron', () => {
  // The spread pieces all go into the minute field. 70/5 has no end, so it runs to 59 and starts
  // above its own end; 05 fails because a single value must be written plainly; MON and -1 do not
  // fit the pattern at all.
  test.each([
    ['* * * *', 'Cron needs 5 fields (min hour dom month dow), got 4: "* * * *"'],
    ['*/0 * * * *', 'bad step 0'],
    ['* * * * 7', 'bad field value: 7'],
    ['* * 0 * *', 'bad field value: 0'],
    ['1,,2 * * * *', 'bad field value: '],
    ...['0-70/5', '0-70', '70/5', '05', '9-3', 'MON', '-1'].map((piece) => [
      `${piece} * * * *`,
      `bad field value: ${piece}`,
    ]),
  ])('%s is refused', (expression, error) => {
    expect(cronError(expression)).toBe(error);
  });

  // 50/5 runs on to 59 and gives 50 and 55. Leading zeros pass within a range, as in 01-03, and
  // 30,0 comes out sorted.
  test.each([
    ['  */5   *  * * * ', 'Every 5 minutes'],
    ['5-55/10 * * * *', 'every 10 minutes, every hour'],
    ['50/5 14 * * 1', 'minutes 50,55, at hour 14'],
    ['30,0 01-03 * * *', 'minutes 0,30, hours 1,2,3'],
  ])('%s is described', (expression, description) => {
    expect(describeCron(expression)).toBe(description);
  });

  test.each([
    ['UTC', '0 9 * * 1-5', '2026-06-05T09:00:30Z', '2026-06-08T09:00Z'],
    ['UTC', '0 9 * * 1-5', '2026-06-05T08:59:59Z', '2026-06-05T09:00Z'],
    ['UTC', '0 0 1 * 1', '2026-01-01T00:00Z', '2026-06-01T00:00Z'],
    ['UTC', '0 0 30 2 *', '2026-01-01T00:00Z', null],
    ['America/New_York', '*/5 * * * *', '2026-11-01T01:10-05:00', '2026-11-01T01:15-05:00'],
    ['America/New_York', '45 1 * * *', '2026-11-01T01:45-04:00', '2026-11-02T01:45-05:00'],
    ['America/New_York', '30 2 * * *', '2026-03-08T00:00-05:00', '2026-03-08T03:00-04:00'],
    ['America/Santiago', '0 0 6 9 *', '2026-08-01T00:00Z', '2026-09-06T01:00-03:00'],
  ])('in %s, %s after %s', (zone, expression, from, next) => {
    vi.stubEnv('TZ', zone);
    // A null expectation passes through as null instead of being parsed as a date.
    expect(nextFireAfter(expression, Date.parse(from))).toBe(next && Date.parse(next));
  });

  test.each([
    'UTC',
    'America/New_York',
    'Europe/Berlin',
    'Africa/Cairo',
    'Australia/Lord_Howe',
    'America/Santiago',
    'America/Havana',
  ])('over a year in %s no day is left out or doubled', (zone) => {
    vi.stubEnv('TZ', zone);
    const end = new Date(2027, 0, 1).getTime();
    function firings(expression: string): number[] {
      const times: number[] = [];
      // One millisecond before the year, because the search begins with the minute after the given
      // one and would otherwise miss midnight of 1 January.
      let time = new Date(2026, 0, 1).getTime() - 1;
      // The bound lies a little above the 105,120 firings expected below, so a search that stopped
      // advancing would end in a failed test, not an endless loop.
      while (times.length < 110_000) {
        time = nextFireAfter(expression, time)!;
        if (time >= end) break;
        times.push(time);
      }
      return times;
    }
    for (const daily of ['30 2 * * *', '0 0 * * *']) {
      const days = firings(daily).map((time) => new Date(time).toDateString());
      // Both numbers are needed: one day doubled and another left out would still make 365
      // firings, but only 364 different days.
      expect([days.length, new Set(days).size]).toEqual([365, 365]);
    }
    // 365 days of 288 five-minute steps. The hour lost in spring comes back in autumn, so the sum
    // holds in each zone.
    expect(firings('*/5 * * * *').length).toBe(105_120);
  });
});

describe('triggers', () => {
  const ONE_OF = 'automation trigger: schedule requires exactly one of "cron" or "everySeconds".';

  test.each([
    [[], 'automation trigger must be an object.'],
    [{ kind: ' ' }, 'automation trigger: "kind" is required.'],
    [{ kind: 'soon' }, 'automation trigger: unsupported kind "soon".'],
    [{ kind: 'soon', maxAttempts: 0 }, 'automation trigger: "maxAttempts" must be an integer >= 1.'],
    [{ kind: 'one_shot', at: '5' }, 'automation trigger: "at" must be an integer >= 0.'],
    [{ kind: 'monitor', everySeconds: 29 }, 'automation trigger: "everySeconds" must be an integer >= 30.'],
    [{ kind: 'schedule', cron: ' ' }, ONE_OF],
    [{ kind: 'schedule', cron: '* * * * *', everySeconds: 60 }, ONE_OF],
    [{ kind: 'schedule', cron: '61 * * * *' }, 'bad field value: 61'],
  ])('%j is refused', (input, error) => {
    expect(() => parseAutomationTrigger(input)).toThrow(error);
  });

  test('a row from before typed triggers is read from its cron text', () => {
    // Comparing the whole string also fixes the order of the fields.
    expect(serializeAutomationTrigger(parseStoredAutomationTrigger('{}', ' 0 9 * * 1-5'))).toBe(
      '{"kind":"schedule","cron":"0 9 * * 1-5","maxAttempts":3,"retryDelaySeconds":60}',
    );
  });

  // With a start at 10 s, one full minute has passed by 100 s, so the next boundary is 10 + 2 * 60
  // = 130 s. With a start at 40 s, now is itself a boundary, and the next one is 160 s.
  test.each([
    [{ kind: 'one_shot', at: 5 }, 100_000, null],
    [{ kind: 'event', eventName: 'push' }, null, null],
    [{ kind: 'monitor', everySeconds: 60 }, 160_000, 160_000],
    [{ kind: 'monitor', everySeconds: 60, startAt: 700_000 }, 700_000, 700_000],
    [{ kind: 'schedule', everySeconds: 60, startAt: 10_000 }, 130_000, 130_000],
    [{ kind: 'schedule', everySeconds: 60, startAt: 40_000 }, 160_000, 160_000],
  ])('the first and the next run of %j at 100 s', (input, first, next) => {
    const trigger = parseAutomationTrigger(input);
    expect([initialNextRunAt(trigger, 100_000), nextRunAfterSettlement(trigger, 100_000)]).toEqual([first, next]);
  });

  test('the retry delay doubles until no attempt is left', () => {
    const trigger = parseAutomationTrigger({ kind: 'one_shot', at: 0, maxAttempts: 4, retryDelaySeconds: 10 });
    // The first retry waits 10 s * 2 ** 0. Attempt 4 equals maxAttempts, so nothing follows it.
    expect([1, 2, 3, 4].map((attempt) => retryAt(trigger, attempt, 0))).toEqual([10_000, 20_000, 40_000, null]);
  });
});
