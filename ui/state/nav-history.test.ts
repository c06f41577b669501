/*
 * Plays short scripts of visits, steps and deletions against the one shared history store, and
 * compares the stack and position that are left.
 */
import { expect, test } from 'vitest';
import { useNavHistoryStore } from './nav-history';

const history = useNavHistoryStore.getState;

/** A letter visits that task, "<" and ">" step, and "-x" deletes one. */
test.each([
  ['a b c < < d', 'ad', 1],
  ['a a b a', 'aba', 2],
  ['a b c < >', 'abc', 2],
  ['a < >', 'a', 0],
  ['a b c -b', 'ac', 1],
  ['a b c -c', 'ab', 1],
  ['a b < -a', 'b', -1],
  [`${'a b '.repeat(25)}c`, `${'ba'.repeat(24)}bc`, 49],
])('%s', (steps, stack, index) => {
  useNavHistoryStore.setState(useNavHistoryStore.getInitialState(), true);
  for (const step of steps.split(' ')) {
    if (step === '<' || step === '>') {
      history().startReplay();
      // A push during a replay must change nothing. If it counted, "a < >" would end with two
      // entries instead of one.
      history().push('ignored');
      history()[step === '<' ? 'goBack' : 'goForward']();
      history().endReplay();
    } else if (step.startsWith('-')) history().retain(history().stack.filter((id) => id !== step[1]));
    else history().push(step);
  }
  expect(history()).toMatchObject({ stack: [...stack], index });
});
