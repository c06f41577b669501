// The stores know nothing of the back end's events. Here each event finds its store, for the life of the window.

import { useEffect } from 'react';
import type { Off } from '#bridge';
import { followChatEvents } from '#ui/state';
import { watchForHaste } from '../approvals/haste';
import { wireKeyboardShortcuts } from '../keyboard/shortcuts';
import { wireActivity } from './activity';
import { wireDecisions } from './decisions';
import { wireDesktop } from './desktop';
import { wireDocuments, wireMcp, wireMemory, wireSkills, wireWorkflows } from './libraries';
import { wireNotices } from './notices';
import { wireResearch } from './research';
import { wireArtifactOpener, wireRightPanel } from './right-panel';

/** Each starts listening, and answers the functions that end it. */
const WIRES: (() => Off | Off[])[] = [
  followChatEvents,
  wireDecisions,
  wireNotices,
  wireResearch,
  wireMcp,
  wireSkills,
  wireMemory,
  wireDocuments,
  wireWorkflows,
  wireActivity,
  wireDesktop,
  wireRightPanel,
  wireArtifactOpener,
  wireKeyboardShortcuts,
  watchForHaste,
];

export function useWiring(): void {
  useEffect(() => {
    // Without the bridge there is nothing to hear, and the gate says so.
    if (!window.api) return;
    const disposers = WIRES.flatMap((wire) => wire());
    return () => {
      for (const dispose of disposers) dispose();
    };
  }, []);
}
