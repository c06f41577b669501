export const TOKENIZER = 'porter unicode61 remove_diacritics 2';

/**
 * The full-text index `<table>_fts` over some columns of a table, with the triggers that keep it in step.
 * Write such a table by insert, update, upsert or delete only: `INSERT OR REPLACE` skips the delete trigger
 * and spoils the index without any error.
 */
export function fullTextIndexSql(table: string, columns: string[]): string {
  const index = `${table}_fts`;
  const names = columns.join(', ');
  const valuesOf = (row: string) => ['rowid', ...columns].map((column) => `${row}.${column}`).join(', ');
  const addNew = `INSERT INTO ${index} (rowid, ${names}) VALUES (${valuesOf('new')});`;
  const removeOld = `INSERT INTO ${index} (${index}, rowid, ${names}) VALUES ('delete', ${valuesOf('old')});`;
  return `
    CREATE VIRTUAL TABLE IF NOT EXISTS ${index} USING fts5(
      ${names}, content = '${table}', content_rowid = 'rowid', tokenize = '${TOKENIZER}'
    );
    CREATE TRIGGER IF NOT EXISTS ${index}_ai AFTER INSERT ON ${table} BEGIN ${addNew} END;
    CREATE TRIGGER IF NOT EXISTS ${index}_ad AFTER DELETE ON ${table} BEGIN ${removeOld} END;
    CREATE TRIGGER IF NOT EXISTS ${index}_au AFTER UPDATE ON ${table} BEGIN ${removeOld} ${addNew} END;
  `;
}
