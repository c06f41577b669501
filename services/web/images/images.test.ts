/*
 * Runs the three image tools from the tool call down to the HTTP request, with `internet.serve`
 * setting what each address answers and `internet.requests` keeping what was sent. Each test
 * starts with a stored OpenAI key, a fresh workspace holding `logo.JPG`, and an API that answers
 * with two images. The tests then compare the tool's text answer, the files it names and the
 * recorded requests. The last test replaces `network.fetch` itself, because it is about waiting
 * rather than content.
 */
import { mkdirSync, readFileSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { patchSettings, setKey } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { answerOf, status, useInternet } from '#tests/internet';
import { tempFolder } from '#tests/temp';
import { network } from '../net/network';
import { imageEditTool, imageGenerateTool, imageVariationTool } from './tools';

useDesktop();
const internet = useInternet();
const API = 'https://api.openai.com/v1/images';
const KEY = 'sk-0123456789';
/**
 * The provider decodes `b64_json` again, so a file saved from `image('one')` reads as plain `one`
 * and can be compared as text.
 */
const image = (text: string) => ({ b64_json: btoa(text) });
let workspacePath: string;

beforeEach(() => {
  setKey('image_gen:openai', KEY);
  workspacePath = tempFolder();
  writeFileSync(join(workspacePath, 'logo.JPG'), 'logo');
  // Two images come back whatever `n` asks for. Generating and editing save only the first;
  // variations save both.
  internet.serve(API, { data: [image('one'), image('two')] });
});

const generate = (prompt = 'a fox') => answerOf(imageGenerateTool, { prompt });
const edit = (args: object) => answerOf(imageEditTool, { prompt: 'red', ...args }, { workspacePath });
/**
 * Takes the saved paths out of an answer's prose. An answer that names no file gives an empty list
 * rather than null.
 */
const pathsIn = (answer: string) => answer.match(/\S+img-\w+-\d+-[0-9a-z]{6}\.\w+/g) ?? [];

/** The form of the last request, with each file as its name, type and content. */
async function lastForm() {
  const { body, headers, url } = internet.requests.at(-1)!;
  expect(url).toBe(`${API}/edits`);
  // The content-type header carries the boundary between the form's parts, so the body can only be
  // parsed together with it.
  const form = await new Response(body, { headers: { 'content-type': headers['content-type']! } }).formData();
  const fields: Record<string, string> = {};
  for (const [name, value] of form) {
    fields[name] = typeof value === 'string' ? value : `${value.name} ${value.type} ${await value.text()}`;
  }
  return fields;
}

test('a retired model reads as the current one, the stored size is used, and a download goes without the key', async () => {
  patchSettings({ imageGen: { model: 'dall-e-3', size: '1536x1024' } });
  internet.serve(API, { data: [{ url: 'https://files.example/1' }] });
  internet.serve('https://files.example/1', status(200, 'jpeg', { 'content-type': 'image/jpeg' }));
  // One character more than the preview holds: the answer shows 80 of them and an ellipsis, while
  // the request must carry all 81.
  const prompt = 'p'.repeat(81);
  const answer = await generate(prompt);

  expect(answer).toContain(`.jpg (model: openai/gpt-image-2, prompt: "${'p'.repeat(80)}…")`);
  expect(readFileSync(pathsIn(answer)[0]!, 'utf8')).toBe('jpeg');
  // `toEqual` on the parsed body also proves that an unset `quality` is left out of the JSON.
  expect(JSON.parse(String(internet.requests[0]!.body))).toEqual({
    model: 'gpt-image-2',
    prompt,
    size: '1536x1024',
    n: 1,
  });
  // Two requests in order: the API call with the key, then the download from the other host
  // without it.
  expect(internet.requests.map(({ headers }) => headers.authorization)).toEqual([`Bearer ${KEY}`, undefined]);
});

test('variations and edits upload files of the workspace, and images made earlier', async () => {
  // Asking for 10 is cut to 4, as the form below shows. The number of paths follows the images
  // that came back, which are two.
  const varied = pathsIn(await answerOf(imageVariationTool, { image_path: 'logo.JPG', n: 10 }, { workspacePath }));
  expect(varied.map((path) => readFileSync(path, 'utf8'))).toEqual(['one', 'two']);
  const common = { model: 'gpt-image-2', image: 'logo.JPG image/jpeg logo' };
  expect(await lastForm()).toEqual({
    ...common,
    prompt: expect.stringContaining('variation'),
    size: '1024x1024',
    n: '4',
  });

  // The mask is an image that the variation tool saved earlier. It lies outside the workspace, in
  // the artifacts folder, which is allowed as well.
  expect(await edit({ image_path: 'logo.JPG', mask_path: varied[1], size: 'auto' })).toMatch(
    /^Edited image saved to .*img-edit-/,
  );
  const mask = expect.stringMatching(/^img-var-.* image\/png two$/);
  expect(await lastForm()).toEqual({ ...common, prompt: 'red', size: 'auto', n: '1', mask });
});

test('nothing but an image inside the workspace is uploaded', async () => {
  const inside = (name: string) => join(workspacePath, name);
  const outside = join(tempFolder(), 'private.png');
  for (const path of [outside, inside('.env'), inside('big.png')]) writeFileSync(path, 'secret');
  // Here truncating lengthens the file: to 26214401 bytes, one more than 25 × 1024 × 1024 =
  // 26214400.
  truncateSync(inside('big.png'), 26_214_401);
  // Both links have an image's name. The first leads out of the workspace, the second to a file
  // inside it that is no image, so checking the name of the link alone would let both through.
  symlinkSync(outside, inside('out.png'));
  symlinkSync(inside('.env'), inside('env.png'));
  mkdirSync(inside('folder.png'));

  for (const [path, refusal] of [
    ['out.png', '_path must be inside the workspace or userData/artifacts'],
    [outside, '_path must be inside the workspace or userData/artifacts'],
    ['env.png', 'unsupported image extension'],
    ['.env', '_path extension must be .png, .jpg, .jpeg, or .webp (got "")'],
    ['a..png', '_path must not contain ".." segments'],
    ['gone.png', '_path not found at'],
    ['folder.png', 'not a file'],
    ['big.png', 'image file too large (26214401 bytes, max 26214400)'],
  ]) {
    // The refusals start at `_path`, so the same text fits `image_path` here and `mask_path` in
    // the next line.
    expect(await edit({ image_path: path })).toContain(refusal);
    expect(await edit({ image_path: 'logo.JPG', mask_path: path })).toContain(refusal);
  }
  // Also holds for the masks, where the image itself was fine: nothing is sent before both files
  // have passed.
  expect(internet.requests).toEqual([]);
});

test('failures are named', async () => {
  expect(await generate(' ')).toBe('Error: prompt is required and must be a non-empty string.');
  for (const [answer, failure] of [
    ['<html>', 'Error: OpenAI image API returned non-JSON body: '],
    [{ data: [] }, 'Error: OpenAI image API returned no image data'],
    [{ data: [{}] }, 'Error: OpenAI image API returned a data entry without b64_json or url'],
    [{ data: [{ url: 'https://files.example/' }] }, 'Error: image url fetch failed: 404 Not Found'],
  ] as const) {
    internet.serve(API, answer);
    expect(await generate()).toContain(failure);
  }
  // Even with a key stored under its name, this provider counts as not configured.
  patchSettings({ imageGen: { provider: 'stability' } });
  setKey('image_gen:stability', KEY);
  expect(await generate()).toMatch(/^Error: No image generation provider configured\./);
});

test.each([
  [299, /^Generated image at /],
  [301, /^Error: OpenAI image generation request failed: No answer within 300000 ms$/],
])('an answer after %i s', async (seconds, expected) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // This fetch ignores its signal, so at 301 s it is the tool's own limit of 300 s that must end
  // the wait.
  network.fetch = () =>
    new Promise((resolve) => setTimeout(resolve, seconds * 1000, Response.json({ data: [image('late')] })));
  // Not awaited yet: the answer depends on timers that move only when the next line advances the
  // clock.
  const answer = generate();
  await vi.advanceTimersByTimeAsync(seconds * 1000);
  expect(await answer).toMatch(expected);
});
