/*
 * Checks what a model is sent, from the system prompt and AGENTS.md through the stored history to
 * the request that a provider accepts. The small row builders make both the stored messages and
 * much of the expected output. Tests of images, previews and compression save rows to a database
 * and load them again, and that loading is what folds a long task. The others hand their input
 * straight to the function under test and compare the result.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { ApiToolCall, Message } from '#bridge';
import {
  createConversation,
  getEffectiveMessages,
  getMessages,
  type NewMessage,
  saveMessage,
} from '#services/conversations';
import { type ApiMessage, resolveModel } from '#services/providers';
import { patchSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { tempFolder } from '#tests/temp';
import { toAcceptableMessages } from './acceptable-messages';
import { readAgentsMd } from './agents-md';
import { buildApiMessagesFromStoredMessages } from './api-messages';
import { THINK_BULLET } from './contract';
import { loadHistory } from './history';
import { buildSystemPrompt } from './system-prompt';
import { saveStructuredUserMessage } from './user-content';

/**
 * The preview test looks in its userData folder for the full text of a large result.
 */
const desktop = useDatabase();
/**
 * Has to be a model that takes reasoning back in a field of its own, and one whose identity line
 * names DeepSeek; tests below rely on both.
 */
const ECHOING_MODEL = 'deepseek-v4-flash';

type Row = Omit<NewMessage, 'id' | 'conversationId'>;
/**
 * The arguments are JSON as text, as providers send them, so a test can also pass text that is cut
 * off.
 */
const call = (id: string, name = 'ls', args = '{}'): ApiToolCall => ({
  id,
  type: 'function',
  function: { name, arguments: args },
});
/**
 * Typed as both a stored row and a provider message, so one helper serves as input and as expected
 * output.
 */
const user = (content: string): Row & ApiMessage => ({ role: 'user', content });
/**
 * The empty content goes out as null, because a reply with calls and no text has null content.
 */
const calling = (...ids: string[]): Row => ({ role: 'assistant', content: '', toolCalls: ids.map((id) => call(id)) });
/**
 * The content defaults to the call's id, so an expected list of contents shows which result stands
 * where.
 */
const result = (toolCallId: string, content = toolCallId): Row => ({ role: 'tool', content, toolCallId });

function taskWith(...rows: Row[]): string {
  const { id: conversationId } = createConversation(ECHOING_MODEL);
  for (const row of rows) saveMessage({ id: randomUUID(), conversationId, ...row });
  return conversationId;
}

/**
 * Fixes the window and vision, so the outcome does not hang on the model's real limits. At 100,000
 * tokens, folding begins above 75,000 and aims for at least 40,000.
 */
function historyOf(task: string, contextWindow = 100_000) {
  return loadHistory(task, { ...resolveModel(ECHOING_MODEL), contextWindow, supportsVision: true });
}

test('the system prompt joins its blocks in order, and native tool users are not asked to think in tags', () => {
  const skills = [{ name: 'plan', content: '\n\nFirst line\nSecond', allowedTools: ['read', 'grep'] }];
  const blocks = { agentsMd: ' Be kind. ', memoryBlock: '<memory/>', chaptersBlock: ' ', skills };
  // The override replaces identity and contract, blocks are trimmed, and the blank chapters block
  // leaves no gap. A lazy skill shows just its first line with text, although its content begins
  // with two newlines.
  expect(buildSystemPrompt({ ...blocks, systemPromptOverride: ' Mine ', lazySkillBodies: true })).toBe(
    'Mine\n\n<agents_md>\nBe kind.\n</agents_md>\n\n<memory/>\n\n<skill name="plan" allowed-tools="read,grep" status="available">\nFirst line\nCall skill_open("plan") to load the full instructions before using this skill.\n</skill>',
  );
  // An override of nothing but whitespace counts as none, so the built-in identity and contract
  // come back.
  const input = { ...blocks, systemPromptOverride: ' \n', modelId: ECHOING_MODEL };
  expect(buildSystemPrompt(input)).toMatch(/^You are DeepSeek.* \(served by DeepSeek\), running inside/);
  expect(buildSystemPrompt(input)).toContain(`## How you work\n- ${THINK_BULLET}\n`);
  // Taking the thinking bullet out must not leave a run of blank lines behind either.
  expect(buildSystemPrompt({ ...input, supportsNativeTools: true })).not.toMatch(/<think>|\n\n\n/);
});

test('AGENTS.md is found as soon as it exists, cut when it is long, and never read from outside', () => {
  const root = tempFolder();
  const secret = join(tempFolder(), 'key');
  writeFileSync(secret, 'SECRET');
  // The link bears the name that is tried first but leads out of the workspace, so it has to read
  // as no instructions at all.
  symlinkSync(secret, join(root, 'AGENTS.md'));
  expect(readAgentsMd(root)).toBe('');
  // This second read comes well within the five seconds that a text is cached. It still finds the
  // new file, because an empty result is never served from the cache.
  writeFileSync(join(root, 'agents.md'), 'x'.repeat(25_000));
  expect(readAgentsMd(root)).toBe(`${'x'.repeat(20_000)}\n\n[…truncated…]`);
});

describe('the history for a provider', () => {
  // The cast is enough because the builder reads neither ids nor timestamps. The slice drops the
  // system message that it puts first.
  const build = (rows: Row[], model = ECHOING_MODEL) =>
    buildApiMessagesFromStoredMessages('', rows as Message[], model).slice(1);

  test('keeps calls with all their results, whatever was stored in between, and drops broken exchanges', () => {
    const marker: Row = { role: 'system', content: 'marker' };
    const rows = [calling('a', 'b'), result('a'), user('again'), result('stray')];
    rows.push(calling('c', 'd'), marker, result('c'), user('steer'), result('d'));
    // The search for the results of a and b stops at the next message with calls while b is still
    // open, so that whole exchange goes, and the stray result too. For c and d both results are
    // found, and they move ahead of the marker and the steer.
    expect(build(rows).map(({ content }) => content)).toEqual(['again', null, 'c', 'd', 'marker', 'steer']);
  });

  test('hands reasoning back in the form that the model takes', () => {
    patchSettings({ customModels: [{ id: 'other', provider: 'openai' }] });
    const rows: Row[] = [{ role: 'assistant', content: 'Yes', reasoning: 'hm' }];
    expect(build(rows)).toEqual([{ role: 'assistant', content: 'Yes', reasoning_content: 'hm' }]);
    // Needs the setting for past reasoning to be on still, so this check has to come before the
    // patch that turns it off.
    expect(build(rows, 'other')).toEqual([{ role: 'assistant', content: '<think>hm</think>\n\nYes' }]);
    patchSettings({ includePastReasoningInContext: false });
    expect(build(rows, 'other')).toEqual([{ role: 'assistant', content: 'Yes' }]);
  });

  test('sends the newest images that fit, and the others as their text', async () => {
    const conversationId = taskWith();
    // Counted from the newest: 1 fits, 16 more would make 17 and is passed over, 8 makes 9 and
    // fits, and the oldest 8 would make 17 again. One image that is too large does not shut out
    // older ones.
    for (const megabytes of [8, 8, 16, 1]) {
      const image_url = { url: 'x'.repeat(megabytes * 1e6), detail: 'auto' } as const;
      saveStructuredUserMessage({ id: randomUUID(), conversationId, ...user('[Image]') }, [
        { type: 'image_url', image_url },
      ]);
    }
    const history = await historyOf(conversationId);
    expect(history.map((row) => Boolean(row.apiUserContent))).toEqual([false, true, false, true]);
  });

  test('has large results as previews, which is also how they are counted', async () => {
    // In full, these results would count 13 × 7,500 = 97,500 tokens, above the 75,000 where
    // folding begins. All 28 rows remain only because the previews are what is counted.
    const rounds = Array.from({ length: 13 }, (_, n) => [calling(`c${n}`), result(`c${n}`, 'x'.repeat(30_000))]);
    const history = await historyOf(taskWith(user('first'), ...rounds.flat(), user('second')));
    expect(history).toHaveLength(28);
    expect(history[2]?.content).toContain(`ref="${history[2]?.id}"`);
    expect(existsSync(join(desktop.userData, 'tool-results', `${history[2]?.id}.txt`))).toBe(true);
  });
});

describe('a request', () => {
  const extra_content = { google: { thought_signature: 's' } };
  // Each entry breaks a rule on purpose: half a surrogate pair, a blank reply, a second system
  // message, a dot in a function name and arguments cut off in mid-JSON.
  const messages: ApiMessage[] = [
    { role: 'system', content: 'Prompt' },
    user('half \ud83d'),
    { role: 'assistant', content: ' ' },
    { role: 'system', content: 'Notice' },
    user('again'),
    { role: 'assistant', content: null, tool_calls: [{ ...call('a', 'made.up', '{"cut'), extra_content }] },
    { role: 'tool', content: 'Listed', tool_call_id: 'a' },
  ];
  // With the notice moved into the prompt and the blank reply gone, the two user messages become
  // neighbours and are merged.
  const opening = [{ role: 'system', content: 'Prompt\n\nNotice' }, user('half \ufffd\n\nagain')];

  test.each([
    ['google', { extra_content }],
    ['openai', {}],
  ])('to %s holds nothing that providers refuse', (provider, extra) => {
    // The copy shows afterwards that the caller's messages were not changed in place.
    const before = structuredClone(messages);
    expect(toAcceptableMessages(messages, { provider, sendsTools: true })).toEqual([
      ...opening,
      { role: 'assistant', content: null, tool_calls: [{ ...call('a', 'made_up'), ...extra }] },
      messages.at(-1),
    ]);
    expect(messages).toEqual(before);
  });

  test.each([
    ['google', []],
    ['mistral', [{ role: 'assistant', content: 'Noted.' }]],
  ])('to %s lets user and model take turns, and the user begin and end', (provider, bridge) => {
    const reply = (content: string): ApiMessage => ({ role: 'assistant', content });
    const exchange = messages.slice(-2);
    // Begins and ends with the model and has replies in a row. The reply "d" also merges with the
    // calls after it, whose null content adds nothing to the text.
    const sent = [reply('a'), reply('b'), user('c'), reply('d'), ...exchange, user('e'), reply('f')];
    const taken = toAcceptableMessages(sent, { provider, sendsTools: true });
    expect(taken.map(({ role, content }) => ({ role, content }))).toEqual([
      user('Continue.'),
      reply('a\n\nb'),
      user('c'),
      reply('d'),
      { role: 'tool', content: 'Listed' },
      ...bridge,
      user('e'),
      reply('f'),
      user('Continue.'),
    ]);
  });

  // The id of 41 letters is replaced for its length alone, as it holds no unusual character.
  test.each([
    ['mistral', 'call_1', /^[a-f\d]{9}$/],
    ['anthropic', 'functions.ls:0', /^[a-f\d]{9}$/],
    ['openai', 'x'.repeat(41), /^[a-f\d]{9}$/],
    ['moonshot', 'functions.ls:0', /^functions\.ls:0$/],
  ])('to %s names the call %s as that provider takes it', (provider, id, accepted) => {
    const exchange: ApiMessage[] = [
      user('a'),
      { role: 'assistant', content: null, tool_calls: [call(id)] },
      { role: 'tool', content: 'b', tool_call_id: id },
    ];
    const [, calls, answer] = toAcceptableMessages(exchange, { provider, sendsTools: true });
    expect(answer?.tool_call_id).toMatch(accepted);
    // Call and result must get the same new id, or the result would answer no call.
    expect(calls?.tool_calls?.[0]?.id).toBe(answer?.tool_call_id);
  });

  test('without tools tells calls and results as text', () => {
    expect(toAcceptableMessages(messages, { provider: 'openai', sendsTools: false })).toEqual([
      ...opening,
      { role: 'assistant', content: '{"action":"made_up","input":{}}' },
      user('Result of made_up:\nListed'),
    ]);
  });
});

describe('compression in a window of 100,000 tokens', () => {
  // Four characters count as one token in the estimate, so these sizes are exact.
  const ofTokens = (tokens: number) => user('x'.repeat(tokens * 4));
  const thousands = (count: number) => Array.from({ length: count }, () => ofTokens(1000));

  // In the first case a folded row frees 1,000 tokens but costs about 35 in the summary, so 75,000
  // are saved only at row 78. In the second, 3 tiny rows and 40 large ones reach the target. In
  // the third, 40 rows would do, but the result of the folded call lies two rows further on.
  test.each<[string, Row[], number]>([
    ['goes on until the rest fits', thousands(150), 78],
    [
      'passes an interrupted call and a stray result',
      [result('stray'), calling('a', 'b'), result('a'), ...thousands(76)],
      43,
    ],
    [
      'takes results with their call',
      [
        ...thousands(39),
        { ...calling('a'), content: 'x'.repeat(4000) },
        { role: 'system', content: 'marker' },
        result('a'),
        ...thousands(40),
      ],
      42,
    ],
    ['spares the message being answered', [ofTokens(1000), ofTokens(90_000)], 1],
    ['writes no summary that saves nothing', [user('a'), user('b'), ofTokens(90_000)], 0],
  ])('%s', async (_, rows, folded) => {
    const task = taskWith(...rows);
    const history = await historyOf(task);
    expect(getMessages(task).filter((row) => row.compressedInto)).toHaveLength(folded);
    // The summary takes one place when anything was folded; the sign is 0 when nothing was. For
    // the first case: 150 - 78 + 1 = 73.
    expect(history).toHaveLength(rows.length - folded + Math.sign(folded));
    // After folding, the history is put together in memory, so it is compared with what the
    // database now gives.
    expect(history.map(({ id }) => id)).toEqual(getEffectiveMessages(task).map(({ id }) => id));
    expect(history[0]?.content.startsWith(`<conversation_summary>\nCompressed ${folded} earlier`)).toBe(folded > 0);
  });
});
