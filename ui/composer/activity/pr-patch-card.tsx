/*
 * Shows a patch proposal in an editable field and turns each button into a chat message. The
 * buttons appear only while the proposal is pending and has an id, as the messages name it by that
 * id.
 */
import { useState } from 'react';
import { Badge, Button, TextArea } from '#ui/kit';
import { type ToolCallCard, useChatStore } from '#ui/state';
import { proposalOf } from './results';

/**
 * Reads the store at the moment of the click, so the card does not subscribe to it.
 */
const tell = (message: string) => void useChatStore.getState().sendMessage(message, []);

/** Its actions only ask the model, which then calls the tool that does the work. */
export function PrPatchCard({ call }: { call: ToolCallCard }) {
  const { id, status, patch } = proposalOf(call);
  // Until the user types, edited follows the patch, even if a later result changes it. Only
  // undefined falls back, so a field that was emptied stays empty.
  const [edited = patch, setEdited] = useState<string>();
  return (
    <>
      <p className="inline">
        <span className="truncate">Patch {id ?? 'proposal'}</span>
        <Badge>{status}</Badge>
      </p>
      {patch && (
        <TextArea aria-label="Patch proposal" mono rows={10} spellCheck={false} value={edited} onChange={setEdited} />
      )}
      {status === 'pending' && id && (
        <div className="inline">
          {edited !== patch && (
            <Button
              size="sm"
              variant="secondary"
              onClick={() => tell(`Update PR patch proposal ${id} to this exact patch:\n\n${edited}`)}
            >
              Send edit
            </Button>
          )}
          <Button
            size="sm"
            variant="secondary"
            className="push"
            onClick={() => tell(`Reject PR patch proposal ${id}.`)}
          >
            Reject
          </Button>
          <Button size="sm" variant="primary" onClick={() => tell(`Accept PR patch proposal ${id}.`)}>
            Accept…
          </Button>
        </div>
      )}
    </>
  );
}
