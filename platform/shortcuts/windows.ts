// Written from the documentation of RegisterHotKey, and not tried on Windows.

import { join } from 'node:path';
import type { Off } from '#bridge';
import { startHelper } from '../helper-process';

/** Prints a line when the key is registered, and one for each press. 0x4006 is Control and Shift without repeats. */
const HOT_KEY = `
using System;
using System.Runtime.InteropServices;
using System.Threading.Tasks;
public static class HotKey {
  [DllImport("user32.dll")] static extern bool RegisterHotKey(IntPtr window, int id, uint modifiers, uint key);
  [DllImport("user32.dll")] static extern int GetMessage(byte[] message, IntPtr window, uint first, uint last);
  const uint WM_HOTKEY = 0x312;
  public static void Listen(uint key) {
    if (!RegisterHotKey(IntPtr.Zero, 1, 0x4006, key)) return;
    Task.Run(() => { Console.In.ReadToEnd(); Environment.Exit(0); });
    do Console.WriteLine(); while (GetMessage(new byte[64], IntPtr.Zero, WM_HOTKEY, WM_HOTKEY) > 0);
  }
}`;

export async function bindOnWindows(letter: string, onPress: () => void): Promise<Off> {
  const script = `Add-Type '${HOT_KEY}'; [HotKey]::Listen(${letter.charCodeAt(0)})`;
  const encoded = Buffer.from(script, 'utf16le').toString('base64');
  // By its full path, because Windows looks in the working directory first.
  const powerShell = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe');
  const args = ['-NoProfile', '-NonInteractive', '-InputFormat', 'None', '-EncodedCommand', encoded];
  return (await startHelper(powerShell, args, onPress)).stop;
}
