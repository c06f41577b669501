// The life of a change contract: it is made, changed while it is active, and then closed or waived for good.

import { randomUUID } from 'node:crypto';
import {
  type ChangeContract,
  type ChangeContractInput,
  type ChangeContractPatch,
  CONTRACT_LISTS,
  CONTRACT_SOURCES,
  type ContractLists,
  type ContractWaiver,
} from '#bridge';
import { requiredText, strictClock, trimmedText } from '#services/base';
import { recordEvent } from '#services/event-log';
import { contractNotFound, getChangeContract, insertContract, replaceContract } from './contract-store';
import { handleProofEvent } from './failure-ledger';

/**
 * The fields that ending a contract writes. Both ways of ending set `closedAt`; the waiver fields
 * belong to a waiver alone.
 */
type Ending = Pick<ChangeContract, 'status' | 'closedAt' | 'waiverReason' | 'waivedBy' | 'waivedAt'>;

const monoNow = strictClock();

/**
 * Makes an active contract. All checks come before the insert, so input that is refused leaves
 * nothing stored.
 */
export function createChangeContract(input: ChangeContractInput): ChangeContract {
  const conversationId = requiredText(input.conversationId, 'createChangeContract: conversationId');
  const goal = requiredText(input.goal, 'createChangeContract: goal');
  // A given source wins. Without one, `implicit: true` gives 'implicit' and anything else 'user'.
  // In turn, `implicit` follows the source unless the input sets it as a boolean.
  const source = input.source ?? (input.implicit === true ? 'implicit' : 'user');
  if (!CONTRACT_SOURCES.includes(source)) throw new Error(`invalid change contract source ${JSON.stringify(source)}`);
  const lists = checkedLists(input);
  // Read once, so that `createdAt` and `updatedAt` are equal on a new contract.
  const now = monoNow();
  const contract: ChangeContract = {
    id: trimmedText(input.id) || `ctr_${randomUUID()}`,
    conversationId,
    correlationId: trimmedText(input.correlationId) || undefined,
    status: 'active',
    implicit: typeof input.implicit === 'boolean' ? input.implicit : source === 'implicit',
    source,
    goal,
    ...lists,
    createdAt: now,
    updatedAt: now,
  };
  insertContract(contract);
  return contract;
}

/**
 * Changes the goal, the correlation id and the lists of an active contract; other fields in the
 * patch are ignored, so status and id cannot be changed this way.
 */
export function updateChangeContract(id: string, patch: ChangeContractPatch): ChangeContract {
  const current = activeContract(id, 'be updated');
  // The defaults apply only to undefined. A blank `correlationId` therefore clears the current
  // one, while leaving it out keeps it.
  const { goal = current.goal, correlationId = current.correlationId } = patch;
  return save({
    ...current,
    ...checkedLists(patch, current),
    goal: requiredText(goal, 'updateChangeContract: goal'),
    correlationId: trimmedText(correlationId) || undefined,
  });
}

export function closeChangeContract(id: string): ChangeContract {
  return transitionContract(id, { status: 'closed', closedAt: monoNow() });
}

/**
 * Ends the contract first and reports afterwards, so a waiver that fails, for instance on a
 * contract already closed, leaves no event behind.
 */
export function waiveChangeContract(waiver: ContractWaiver): ChangeContract {
  // Null and undefined become an empty text before the check instead of the words "null" or
  // "undefined".
  const reason = requiredText(String(waiver.reason ?? ''), 'waiveChangeContract: reason');
  const waivedBy = requiredText(String(waiver.waivedBy ?? ''), 'waiveChangeContract: waivedBy');
  // One reading serves `closedAt`, `waivedAt` and the event payload, so they agree. `updatedAt`
  // comes from a later reading in save.
  const waivedAt = monoNow();
  const ending: Ending = { status: 'waived', closedAt: waivedAt, waiverReason: reason, waivedBy, waivedAt };
  const contract = transitionContract(waiver.id, ending);

  const { id: contractId, conversationId, correlationId } = contract;
  recordEvent({
    type: 'proof.gate.waived',
    severity: 'warning',
    actorKind: 'user',
    actorId: waivedBy,
    conversationId,
    correlationId,
    entityKind: 'change_contract',
    entityId: contractId,
    payload: { contractId, reason, waivedBy, waivedAt },
    redaction: 'preview',
  });
  // The failure ledger is told by a direct call, with the reason as its message, in addition to
  // the recorded event.
  handleProofEvent({ type: 'proof.gate.waived', contractId, conversationId, correlationId, message: reason });
  return contract;
}

/**
 * `ending` is spread last so that its status replaces 'active'. As activeContract lets only active
 * contracts through, an ended one can be neither ended again nor reopened.
 */
function transitionContract(id: string, ending: Ending): ChangeContract {
  return save({ ...activeContract(id, 'transition'), ...ending });
}

/**
 * The common guard of updates and endings. `action` completes the error message, as in "only
 * active change contracts can be updated".
 */
function activeContract(id: string, action: string): ChangeContract {
  const contract = getChangeContract(id);
  if (!contract) throw contractNotFound(id);
  if (contract.status !== 'active') throw new Error(`only active change contracts can ${action}`);
  return contract;
}

/**
 * Every change to an existing contract passes through here, which keeps `updatedAt`, the sort key
 * of the listings, up to date. The contract is returned only after the store has accepted it.
 */
function save(changed: ChangeContract): ChangeContract {
  const contract = { ...changed, updatedAt: monoNow() };
  replaceContract(contract);
  return contract;
}

/** A list that is not given is the current one, or empty. */
function checkedLists(given: Partial<ContractLists>, current?: ContractLists): ContractLists {
  // Only undefined counts as not given. An empty list replaces the current one and so clears it,
  // and null is refused as not being an array.
  const lists = CONTRACT_LISTS.map((field) => [
    field,
    given[field] === undefined ? (current?.[field] ?? []) : checkedList(given[field], field),
  ]);
  return Object.fromEntries(lists);
}

/**
 * Throws at the first bad item and names its position, for example "field[1]" for the second.
 * Items are trimmed, while their order and any duplicates stay.
 */
function checkedList(list: unknown, field: string): string[] {
  if (!Array.isArray(list)) throw new Error(`${field} must be an array of strings`);
  return list.map((item, index) => {
    if (typeof item !== 'string') throw new Error(`${field}[${index}] must be a string`);
    if (!item.trim()) throw new Error(`${field}[${index}] must not be empty`);
    return item.trim();
  });
}
