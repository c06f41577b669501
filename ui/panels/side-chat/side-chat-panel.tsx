/*
 * Draws the side thread from its store, which keeps the messages, the reply so far, the draft and
 * the connection state. Opening the panel starts or resumes the thread, and a seed that arrives
 * later starts it again. Messages and input subscribe to separate fields, so typing does not
 * render the message list again. Sending and following a reply happen in the store, and so survive
 * the panel's removal.
 */
import { type KeyboardEvent, memo, useEffect, useLayoutEffect, useRef } from 'react';
import { Button, TextArea, takesKey } from '#ui/kit';
import { useChatStore, useModelStore, useUiStore } from '#ui/state';
import { parseReasoning } from '#ui/transcript';
import { BodyHeader, BodyScroller } from '../tool-panel/body';
import styles from './side-chat.module.css';
import { hasTurn, sendSideMessage, startNewThread, startSideChat, useSideChatStore } from './store';

export function SideChatPanel() {
  const model = useModelStore((models) => models.activeModel);
  const connecting = useSideChatStore((thread) => thread.connecting);

  useEffect(() => {
    void startSideChat();
    // Covers seeds that are set while the panel is already open; the call above takes one that was
    // waiting. `startSideChat` fetches the seed itself, so it is not passed on. Returning the
    // unsubscribe function ends this with the panel.
    return useUiStore.subscribe(({ sideChatSeed }) => sideChatSeed && startSideChat());
  }, []);

  return (
    <>
      <BodyHeader>
        <h2 className="hint grow truncate">Side thread · {model || '(no model)'}</h2>
        <Button title="New side thread" busy={connecting} onClick={startNewThread}>
          new
        </Button>
      </BodyHeader>
      <Messages />
      <Input />
    </>
  );
}

function Messages() {
  const id = useSideChatStore((thread) => thread.id);
  const messages = useSideChatStore((thread) => thread.messages);
  const streamText = useSideChatStore((thread) => thread.streamText);
  const error = useSideChatStore((thread) => thread.error);
  const sending = useSideChatStore((thread) => thread.sending);
  // `sending` bridges the gap between the user's message and the start of its turn, so the
  // placeholder reply appears at once.
  const running = useChatStore((chat) => hasTurn(chat, id)) || sending;
  const scroller = useRef<HTMLDivElement>(null);

  // Without a dependency list this runs after every render of the messages, which keeps the newest
  // text in view as a reply grows. As a layout effect it scrolls before the browser paints.
  useLayoutEffect(() => {
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  });

  return (
    <BodyScroller ref={scroller} role="log" aria-label="Side thread" aria-busy={running} data-gap="16">
      {messages.length === 0 && !running && <p className="hint">Ephemeral thread for quick asides.</p>}
      {messages.map(({ id, role, content }) => (
        <Entry key={id} author={role === 'user' ? 'You' : 'Assistant'} text={content} />
      ))}
      {running && <Entry author="Assistant" text={parseReasoning(streamText).body || '…'} />}
      {error && (
        <p role="alert" className="hint toned break" data-tone="error">
          {error}
        </p>
      )}
    </BodyScroller>
  );
}

/**
 * The parent renders again as the reply streams in. Both props are strings, so the memo lets
 * finished entries skip that work.
 */
const Entry = memo(function Entry({ author, text }: { author: string; text: string }) {
  return (
    <article className="stack" data-gap="2">
      <h3 className="caption">{author}</h3>
      <p className={styles.text}>{text}</p>
    </article>
  );
});

/** It stays open during a reply, so that the next message can be written. Only sending waits. */
function Input() {
  const input = useSideChatStore((thread) => thread.input);
  const ready = useSideChatStore((thread) => thread.id !== null && !thread.connecting);

  function sendOnEnter(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.shiftKey || !takesKey(event)) return;
    event.preventDefault();
    // The store ignores blank text and a thread whose turn is still running. It does so before
    // clearing the input, so the draft stays.
    void sendSideMessage();
  }

  return (
    <TextArea
      className={styles.input}
      rows={2}
      aria-label="Side message"
      placeholder={ready ? 'Side message (Enter to send, Shift+Enter for newline)' : 'Connecting…'}
      disabled={!ready}
      value={input}
      onChange={(input) => useSideChatStore.setState({ input })}
      onKeyDown={sendOnEnter}
    />
  );
}
