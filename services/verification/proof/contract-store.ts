// Where change contracts are kept: in the database, or in memory while there is none.

import { type ChangeContract, type ChangeContractFilter, CONTRACT_LISTS, type Fields } from '#bridge';
import { perRun } from '#platform';
import { listOf, parseJson } from '#services/base';
import { trackDatabaseLoss } from '#services/db';
import { insertRow, selectRows, updateRow } from './rows';

const TABLE = 'change_contracts';

const database = trackDatabaseLoss('change-contract-store');
const memory = perRun(() => new Map<string, ChangeContract>());

/**
 * The second function serves the memory store and has to refuse a duplicate id itself, since `set`
 * would silently overwrite. It stores a clone, so later changes to the caller's object do not
 * reach the stored contract.
 */
export function insertContract(contract: ChangeContract): void {
  database.attempt(
    () => insertRow(TABLE, contract),
    () => {
      if (memory().has(contract.id)) throw new Error(`change contract ${JSON.stringify(contract.id)} already exists`);
      memory().set(contract.id, structuredClone(contract));
    },
  );
}

/**
 * Replaces the whole contract and merges nothing, so the caller must pass every field that is to
 * survive. In memory an unknown id throws instead of creating an entry.
 */
export function replaceContract(contract: ChangeContract): void {
  database.attempt(
    () => updateRow(TABLE, contract.id, contract),
    () => {
      if (!memory().has(contract.id)) throw contractNotFound(contract.id);
      memory().set(contract.id, structuredClone(contract));
    },
  );
}

export function getChangeContract(id: string): ChangeContract | undefined {
  // An empty id has to stop here: selectContracts takes an empty value as no condition and would
  // return some unrelated contract.
  return id ? selectContracts({ id })[0] : undefined;
}

/** The last changed first; all of them unless the filter has a limit. */
export function listChangeContracts(filter: ChangeContractFilter = {}): ChangeContract[] {
  const { conversationId, correlationId, status, limit } = filter;
  return selectContracts({ conversationId, correlationId, status }, limit);
}

/**
 * When several are active, the last changed one wins. Without a `correlationId`, those of the
 * whole conversation are considered.
 */
export function getActiveChangeContract(conversationId: string, correlationId?: string): ChangeContract | undefined {
  return listChangeContracts({ conversationId, correlationId, status: 'active', limit: 1 })[0];
}

export function contractNotFound(id: string): Error {
  return new Error(`change contract ${JSON.stringify(id)} not found`);
}

function selectContracts(where: { [Field in keyof ChangeContract]?: string | string[] }, limit?: number) {
  // A field passes if its wanted value is undefined, empty or an empty list. Otherwise the
  // contract must hold one of the values, so ['active', 'closed'] matches either status.
  const matches = (contract: ChangeContract) =>
    Object.entries(where).every(
      ([field, wanted]) => !wanted?.length || [wanted].flat().includes(contract[field as 'id']),
    );
  return database.attempt(
    () => selectRows(TABLE, { where, time: 'updatedAt', limit }).map(toContract),
    () => {
      const found = [...memory().values()].filter(matches).sort((a, b) => b.updatedAt - a.updatedAt);
      // An undefined limit slices nothing off. Cloning what is returned keeps callers from
      // changing the stored contracts.
      return structuredClone(found.slice(0, limit));
    },
  );
}

/**
 * Turns a row back into a contract: the lists are kept as JSON text and `implicit` as a number.
 * Items that are not strings are dropped, so '["a",1]' gives ["a"].
 */
function toContract(row: Fields): ChangeContract {
  const texts = (json: unknown) => listOf(parseJson(String(json))).filter((item) => typeof item === 'string');
  const lists = Object.fromEntries(CONTRACT_LISTS.map((field) => [field, texts(row[field])]));
  return { ...row, ...lists, implicit: row.implicit === 1 } as ChangeContract;
}
