/*
 * Connects the contract channels of the bridge to the functions that change and read contracts.
 * Each handler first brings its input into a usable form, since types prove nothing about what was
 * sent, and then hands it on: changes go through the life cycle functions, reads go straight to
 * the store. Errors thrown on the way are not caught here.
 */
import { type ChangeContractFilter, CONTRACT_STATUSES, unexposed } from '#bridge';
import { asPositiveInt, handle, isRecord, requiredText, trimmedText } from '#services/base';
import { getActiveChangeContract, getChangeContract, listChangeContracts } from './contract-store';
import { closeChangeContract, createChangeContract, updateChangeContract, waiveChangeContract } from './contracts';

export function registerContractHandlers(): void {
  const { contracts } = unexposed;
  handle(contracts.create, (input) => createChangeContract(orEmpty(input)));
  handle(contracts.update, (id, patch) => updateChangeContract(requiredText(id, 'id'), orEmpty(patch)));
  handle(contracts.close, (id) => closeChangeContract(requiredText(id, 'id')));
  // Spreading a missing waiver gives an empty object, so it is requiredText that deals with the
  // missing id.
  handle(contracts.waive, (waiver) => waiveChangeContract({ ...waiver, id: requiredText(waiver?.id, 'id') }));
  handle(contracts.get, (id) => {
    const contract = getChangeContract(requiredText(id, 'id'));
    if (!contract) throw new Error('not found');
    return contract;
  });
  handle(contracts.list, (filter = {}) => listChangeContracts(usableFilter(orEmpty(filter))));
  // Having no active contract is a normal answer and gives null, whereas asking for an unknown id
  // above throws.
  handle(contracts.active, (conversationId, correlationId?) => {
    return getActiveChangeContract(requiredText(conversationId, 'conversationId'), trimmedText(correlationId)) ?? null;
  });
}

/** Anything but an object counts as an empty one, so that the failure names the field that is missing. */
function orEmpty<Sent extends object>(sent: Sent): Sent {
  return isRecord(sent) ? sent : ({} as Sent);
}

/**
 * `status` may be one value or a list, and values outside CONTRACT_STATUSES are dropped. A status
 * that is not given becomes an empty list, which sets no condition.
 */
function usableFilter({ conversationId, correlationId, status, limit }: ChangeContractFilter): ChangeContractFilter {
  return {
    conversationId: trimmedText(conversationId),
    correlationId: trimmedText(correlationId),
    status: CONTRACT_STATUSES.filter((known) => [status].flat().includes(known)),
    limit: asPositiveInt(limit),
  };
}
