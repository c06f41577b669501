/*
 * Fixes the database's file name inside the user data folder.
 */
import { userDataPath } from '#services/base';

export function dbPath(): string {
  return userDataPath('oskavel.db');
}
