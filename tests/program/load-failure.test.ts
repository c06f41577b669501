/*
 * Starts the windowed program with an empty install folder and follows it from the printed load
 * error to the error page that takes the place of the interface.
 */
import { expect, onTestFinished, test } from 'vitest';
import { PROBED, probe } from '#tests/probe';
import { killAfterTest } from '#tests/running';
import { tempFolder } from '#tests/temp';
import { startDisplay, startWindowed } from '#tests/windowed';

test.runIf(process.platform === 'linux')(
  'an interface that never starts gives way to an error, and the splash goes',
  { timeout: 120_000 },
  async () => {
    const display = await startDisplay();
    onTestFinished(display.stop);
    const program = killAfterTest(
      await startWindowed(display, { entry: PROBED, env: { INSTALL_FOLDER: tempFolder() } }),
    );

    await program.printed(/Page load error/g);
    // The count of one window covers the splash too: with it still open there would be two.
    await expect
      .poll(() => probe(program, ({ windows, main }) => [windows.all().length, main().isVisible()]))
      .toEqual([1, true]);
    const { page } = await program.attach(/^data:.*Reason/);
    expect(await page.innerText('h2')).toBe('This page could not be loaded');
    expect(await program.stop()).toBe(0);
  },
);
