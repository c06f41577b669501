// Written from the documentation of NSEvent, and not tried on macOS. It needs the Accessibility permission, and the
// program that has the focus gets the keys as well.

import type { Off } from '#bridge';
import { startHelper } from '../helper-process';

/** Prints a line when it listens, and one for each press. It compares every key with ours, and keeps nothing. */
const KEY_MONITOR = `
  ObjC.import('Cocoa');
  ObjC.import('ApplicationServices');
  ObjC.import('stdlib');
  function run([letter]) {
    if (!$.AXIsProcessTrusted()) throw new Error('the Accessibility permission is missing');
    const print = () => $.NSFileHandle.fileHandleWithStandardOutput.writeData($('\\n').dataUsingEncoding(4));
    const [shift, control, option, command] = [17, 18, 19, 20].map((bit) => 1 << bit);
    const app = $.NSApplication.sharedApplication;
    $.NSEvent.addGlobalMonitorForEventsMatchingMaskHandler($.NSEventMaskKeyDown, (event) => {
      const held = event.modifierFlags & (shift | control | option | command);
      if (held === (shift | command) && !event.isARepeat && event.charactersIgnoringModifiers.js.toUpperCase() === letter) print();
    });
    const center = $.NSNotificationCenter.defaultCenter;
    center.addObserverForNameObjectQueueUsingBlock($.NSFileHandleReadToEndOfFileCompletionNotification, $(), $(), () => $.exit(0));
    $.NSFileHandle.fileHandleWithStandardInput.readToEndOfFileInBackgroundAndNotify;
    print();
    app.run;
  }`;

export async function bindOnMacOs(letter: string, onPress: () => void): Promise<Off> {
  return (await startHelper('/usr/bin/osascript', ['-l', 'JavaScript', '-e', KEY_MONITOR, letter], onPress)).stop;
}
