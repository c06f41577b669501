/*
 * Tells the current date and time in a given time zone, from the machine's own clock. A blank zone
 * means UTC, and an unknown one comes back as error text.
 */
import { errorMessage, nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';

/**
 * Holds everything but the zone, which each call adds to a copy.
 */
const FORMAT: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  // With `hour12: false` some locales call the first hour of the day 24.
  hourCycle: 'h23',
  timeZoneName: 'short',
};

export const timeLookupTool = nativeTool<{ timezone?: string }>(
  {
    name: 'time_lookup',
    title: 'Time lookup',
    description:
      'Return the current date and time, formatted for the given IANA timezone (e.g. "America/Los_Angeles"). Defaults to UTC. No network access.',
    inputSchema: objectSchema({
      timezone: {
        type: 'string',
        description: 'IANA timezone identifier (e.g. "America/Los_Angeles"). Defaults to "UTC".',
      },
    }),
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  ({ timezone }) => {
    const timeZone = trimmedText(timezone) || 'UTC';
    try {
      // The locale is the machine's default, so the order and separators of the date can differ
      // between machines. An unknown zone makes `toLocaleString` throw a RangeError, hence the
      // `try`.
      return `${new Date().toLocaleString(undefined, { ...FORMAT, timeZone })} (${timeZone})`;
    } catch (error) {
      return `Error: invalid timezone "${timeZone}" — ${errorMessage(error)}`;
    }
  },
);
