/*
 * Picks by the command line between a headless run and the application.
 */
import { isHeadlessCliArgv } from './headless/arguments';
import { startHeadless } from './headless/start';
import { startApplication } from './start';

await (isHeadlessCliArgv(process.argv) ? startHeadless(process.argv) : startApplication());
