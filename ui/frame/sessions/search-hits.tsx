/*
 * Draws the hits of a task search above the rows, or nothing when there are none. The store's hits
 * are cut to the first few. Each is split at the marker characters into plain and marked text,
 * which React shows as typed even when a message holds tags. A click hands the id of the hit's
 * conversation to the caller.
 */
import type { SessionSearchHit } from '#bridge';
import { classes, ListRow } from '#ui/kit';
import { useChatStore, useSessionsStore } from '#ui/state';
import styles from './sessions.module.css';

/**
 * The heading still counts every hit, also those that are cut off here.
 */
const MAX_HITS_SHOWN = 12;
/** The back end puts each matched term between these two. */
const [MATCH_START, MATCH_END] = ['\u0001', '\u0002'];
/** A snippet is longer than the sidebar is wide, and the match must be in sight. */
const WORDS_BEFORE_MATCH = 3;

export function SearchHits({ onSelect }: { onSelect(id: string): void }) {
  const hits = useSessionsStore((sessions) => sessions.hits);
  if (hits.length === 0) return null;
  return (
    <section aria-label="Search hits">
      <h3 className={classes('caption', styles.groupLabel)}>
        {hits.length} {hits.length === 1 ? 'match' : 'matches'}
      </h3>
      {hits.slice(0, MAX_HITS_SHOWN).map((hit) => (
        <Hit key={hit.messageId ?? hit.conversationId} hit={hit} onSelect={onSelect} />
      ))}
    </section>
  );
}

function Hit({ hit, onSelect }: { hit: SessionSearchHit; onSelect(id: string): void }) {
  // A match in the title comes without a snippet.
  const titleOfTask = () => useChatStore.getState().conversations.find(({ id }) => id === hit.conversationId)?.title;
  const text = hit.snippet || titleOfTask() || '';
  // "a ␁fox␂ b" gives the lead "a " and one part "fox␂ b", which is split below into "fox" and "
  // b". Text without a marker stays whole in the lead.
  const [lead = '', ...matches] = text.split(MATCH_START);
  const label = (
    <span className={styles.snippet}>
      {matches.length > 0 ? lastWords(lead) : lead}
      {matches.map((part, place) => {
        const [match, ...after] = part.split(MATCH_END);
        return (
          <span key={place}>
            <mark data-tone="accent">{match}</mark>
            {after.join('')}
          </span>
        );
      })}
    </span>
  );
  return (
    <ListRow
      size="sm"
      label={label}
      detail={hit.source}
      title={text.replaceAll(MATCH_START, '').replaceAll(MATCH_END, '')}
      onClick={() => onSelect(hit.conversationId)}
    />
  );
}

function lastWords(text: string): string {
  // Splits after whitespace, so that each word keeps its space and join('') restores the text:
  // "one two three four " becomes "…two three four ".
  const words = text.split(/(?<=\s)(?=\S)/);
  return words.length > WORDS_BEFORE_MATCH ? `…${words.slice(-WORDS_BEFORE_MATCH).join('')}` : text;
}
