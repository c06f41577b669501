// What the files of a folder tell about the project in it. A file that cannot be read tells nothing.

import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import stripJsonComments from 'strip-json-comments';
import type { Fields } from '#bridge';
import { asString, fieldsOf, ifReadable, isFileSafe, isRecord, listOf, parseJson } from '#services/base';

export const VERIFY_CMD_CAP = 8;

const KNOWN_FRAMEWORKS = [
  ...['react', 'vue', 'svelte', 'next', 'nuxt', 'electron', 'vite', 'webpack', 'rollup', 'tailwindcss', 'typescript'],
  ...['jest', 'vitest', 'mocha', 'eslint', 'prettier', '@angular/core', 'express', 'fastify', '@nestjs/core', 'hono'],
];
/** The others go by the name of their package. */
const FRAMEWORK_LABELS: Record<string, string> = {
  next: 'nextjs',
  '@angular/core': 'angular',
  '@nestjs/core': 'nestjs',
};

/** The spellings of each file. It is reported under the first. */
const INSTRUCTION_FILE_NAMES = [
  ['AGENTS.md', 'agents.md', 'Agents.md'],
  ['CLAUDE.md'],
  ['README.md', 'Readme.md', 'readme.md'],
  ['CONTRIBUTING.md'],
] as const;

const VERIFY_SCRIPT = /^(test|type[-:]?check|lint|check|verify|format|tsc)(:|$)/i;
const TYPE_CHECK_SCRIPT = /^type[-:]?check/i;
const TSCONFIG_NAME_PATTERN = /^tsconfig(\.[\w-]+)?\.json$/;

interface PackageManifest {
  name?: string;
  version?: string;
  scripts: Fields;
  /** The names of its dependencies, with those for development and its peers. */
  dependencies: string[];
}

export function readPackageManifest(directory: string): PackageManifest | undefined {
  const json = parseJson(readText(join(directory, 'package.json')));
  if (!isRecord(json)) return undefined;
  return {
    name: asString(json.name),
    version: asString(json.version),
    scripts: fieldsOf(json.scripts),
    dependencies: [json.dependencies, json.devDependencies, json.peerDependencies]
      .filter(isRecord)
      .flatMap(Object.keys),
  };
}

export function detectFrameworks(manifest?: PackageManifest): string[] {
  const used = KNOWN_FRAMEWORKS.filter((name) => manifest?.dependencies.includes(name));
  return used.map((name) => FRAMEWORK_LABELS[name] ?? name);
}

export function findInstructionFiles(directory: string): string[] {
  const found = INSTRUCTION_FILE_NAMES.filter((names) => names.some((name) => isFileSafe(join(directory, name))));
  return found.map(([canonical]) => canonical);
}

export function inferVerificationCommands(directory: string, manifest?: PackageManifest): string[] {
  const names = Object.keys(manifest?.scripts ?? {});
  const scripts = names.filter((name) => VERIFY_SCRIPT.test(name));
  const projects = names.some((name) => TYPE_CHECK_SCRIPT.test(name)) ? [] : typeScriptProjects(directory);
  return [
    ...scripts.map((name) => (name === 'test' ? 'npm test' : `npm run ${name}`)),
    ...projects.map((name) => `npx tsc --noEmit -p ${name}`),
  ].slice(0, VERIFY_CMD_CAP);
}

function typeScriptProjects(directory: string): string[] {
  const names = ifReadable(() => readdirSync(directory)) ?? [];
  return names.filter((name) => TSCONFIG_NAME_PATTERN.test(name) && !onlyRefersToOthers(join(directory, name)));
}

/** Given such a file, `tsc --noEmit` checks nothing and succeeds. */
function onlyRefersToOthers(tsconfig: string): boolean {
  const config = parseJson(stripJsonComments(readText(tsconfig), { trailingCommas: true }));
  if (!isRecord(config) || !Array.isArray(config.files) || !Array.isArray(config.references)) return false;
  return config.files.length === 0 && listOf(config.include).length === 0;
}

/** Without a byte order mark. Only a regular file is opened: reading a named pipe would never end. */
function readText(path: string): string {
  return (isFileSafe(path) && ifReadable(() => new TextDecoder().decode(readFileSync(path)))) || '';
}
