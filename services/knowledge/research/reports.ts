// Finished reports are Markdown files in the data folder. Only those that are listed here can be read by name.

import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ResearchArtifactEntry, ResearchReport } from '#bridge';
import { perRun } from '#platform';
import { errorMessage, isDirectorySafe, userDataPath, writeFileAtomic } from '#services/base';
import { mirrorLegacyResearchArtifact } from '#services/conversations';

const FILENAME_RE = /^research-(.+)-(\d+)\.md$/;
const MAX_SLUG_LEN = 80;

const reportFolder = () => userDataPath('artifacts', 'research');

/** By file name. The folder is scanned once, at the first use. */
const manifest = perRun(() => new Map(scanReportFolder().map((entry) => [entry.filename, entry])));

export function saveResearchArtifact(question: string, markdown: string, createdAt: number): ResearchArtifactEntry {
  // Scanned after the write, the report would be mirrored under its slug and not under its question.
  const entries = manifest();
  const filename = `research-${slugify(question)}-${createdAt}.md`;
  mkdirSync(reportFolder(), { recursive: true });
  writeFileAtomic(join(reportFolder(), filename), markdown);
  const entry = registerArtifact(filename, question, markdown, createdAt);
  entries.set(filename, entry);
  return entry;
}

/** Newest first. */
export function listResearchArtifacts(): ResearchArtifactEntry[] {
  return [...manifest().values()].sort((a, b) => b.createdAt - a.createdAt);
}

export function readResearchArtifact(filename: string): ResearchReport | null {
  const entry = manifest().get(filename);
  if (!entry) return null;
  if (!existsSync(entry.path)) manifest().delete(filename);
  const content = readIfPossible(entry.path);
  return content === null ? null : { entry, content };
}

/** False when the report cannot be read or the copy cannot be written. */
export function downloadResearchArtifact(filename: string, destination: string): boolean {
  const report = readResearchArtifact(filename);
  if (!report) return false;
  try {
    mkdirSync(dirname(destination), { recursive: true });
    writeFileAtomic(destination, report.content);
    return true;
  } catch {
    return false;
  }
}

function scanReportFolder(): ResearchArtifactEntry[] {
  if (!isDirectorySafe(reportFolder())) return [];
  return readdirSync(reportFolder()).flatMap((filename) => {
    const [, slug, createdAt] = FILENAME_RE.exec(filename) ?? [];
    const content = slug ? readIfPossible(join(reportFolder(), filename)) : null;
    return slug && content !== null
      ? registerArtifact(filename, slug.replaceAll('-', ' '), content, Number(createdAt))
      : [];
  });
}

/** Gives the report an artifact, so that it can be revised and annotated, and answers its entry. */
function registerArtifact(filename: string, question: string, content: string, createdAt: number) {
  const sizeBytes = Buffer.byteLength(content);
  try {
    mirrorLegacyResearchArtifact({ filename, question, content, createdAt, sizeBytes });
  } catch (error) {
    console.warn('[research-artifacts] durable mirror unavailable:', errorMessage(error));
  }
  return { runId: filename, filename, path: join(reportFolder(), filename), question, createdAt, sizeBytes };
}

function readIfPossible(path: string): string | null {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return null;
  }
}

function slugify(question: string): string {
  const letters = question
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase();
  const words = letters.match(/[a-z0-9]+/g) ?? [];
  return words.join('-').slice(0, MAX_SLUG_LEN).replace(/-$/, '') || 'research';
}
