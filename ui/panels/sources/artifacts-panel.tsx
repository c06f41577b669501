/*
 * Shows the activity feed once the assistant is streaming or has made a tool call, and a hint
 * before that. The orbit icon pulses only during a stream.
 */
import { AppWindow, Orbit } from 'lucide-react';
import { Icon } from '#ui/kit';
import { useChatStore } from '#ui/state';
import { BodyHeader } from '../tool-panel/body';
import { PanelEmptyState } from '../tool-panel/empty-state';
import { ActivityFeed } from './activity-feed';

export function ArtifactsPanel() {
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  // Selecting the boolean instead of the list spares this panel a render for each further call.
  const hasCalls = useChatStore((chat) => chat.toolCalls.length > 0);

  if (!isStreaming && !hasCalls) {
    const body = 'HTML, SVG, Mermaid, or JSX artifacts open here when the assistant generates them.';
    return <PanelEmptyState icon={AppWindow} title="No artifacts yet" body={body} />;
  }
  return (
    <>
      <BodyHeader>
        <Icon icon={Orbit} tone="accent" className={isStreaming ? 'pulse' : undefined} />
        <h2 className="label">Activity</h2>
      </BodyHeader>
      <ActivityFeed />
    </>
  );
}
