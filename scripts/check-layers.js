/*
 * Checks the imports in the source folders against the rule in layers.js, and reports every
 * violation before the process ends with exit code 1.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { importViolation } from './layers.js';
import { ROOT } from './run.js';

/**
 * The `\}` branch catches the last line of an import that spans several lines.
 */
const IMPORT = /(?:^(?:import|export|\}) (?:[^'\n]* )?from |^import |\bimport\()'([^']+)'/gm;

for (const folder of ['app', 'bridge', 'platform', 'services', 'ui', 'worker']) {
  for (const path of readdirSync(join(ROOT, folder), { recursive: true })) {
    if (!/\.(tsx?|js)$/.test(path)) continue;
    const file = `${folder}/${path.replaceAll('\\', '/')}`;
    for (const [, specifier] of readFileSync(join(ROOT, file), 'utf8').matchAll(IMPORT)) {
      const violation = importViolation(file, specifier);
      if (!violation) continue;
      console.error(`${file}: '${specifier}' ${violation}`);
      process.exitCode = 1;
    }
  }
}
