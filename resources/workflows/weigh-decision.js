/**
 * Puts one decision to three agents with different briefs, has a fourth judge their views, and
 * returns the verdict. The views are requested side by side and none sees another; the judge
 * starts only when all three are there. The user may then keep the verdict as a memory. Without a
 * question the run ends early with null.
 */
export const meta = {
  name: 'weigh-decision',
  description: 'Have a decision argued from three sides and judged, and keep the verdict as a memory if you like.',
  whenToUse: 'Before a choice that is costly to undo. Optional arguments: question, context.',
  phases: [
    { title: 'Argue', detail: 'Three independent views' },
    { title: 'Judge', detail: 'One recommendation' },
  ],
};

// A local model can take minutes, and so can the user.
const timeoutMs = 600000;
/**
 * Each key names the agent's run and also heads its view in the text for the judge.
 */
const VIEWS = {
  Pragmatist: 'Find the simplest option that is good enough, and say what it costs to build and to undo.',
  Sceptic: 'Assume that the obvious choice was made and has failed a year later. Say how, and what would have warned us.',
  Maintainer: 'You will run and change the result for five years. Say which option you want to inherit, and why.',
};

const question = args?.question ?? (await askForQuestion());
if (!question) return null;
const decision = `The decision: ${question}${args?.context ? `\n\nWhat is known:\n${args.context}` : ''}`;

phase('Argue');
/**
 * `Promise.all` keeps the order of VIEWS, whichever agent finishes first. If one fails, no verdict
 * is sought.
 */
const views = await Promise.all(
  Object.entries(VIEWS).map(async ([label, brief]) => {
    const view = await agent(`${decision}\n\n${brief} Be concrete, and stay under 250 words.`, { label, timeoutMs });
    return `${label}:\n${view}`;
  }),
);

phase('Judge');
const verdict = await agent(
  `${decision}\n\nThree people have weighed it independently.\n\n${views.join('\n\n')}

Judge by their reasons, not by their number. Answer in Markdown, in the language of the decision and under 300 words:
your recommendation, the reasons that decide it, the strongest objection, and the fact that would change your mind.`,
  { label: 'Judge', timeoutMs },
);
log(verdict);

const options = ['Close', 'Keep as a memory'].map((label) => ({ label, preview: verdict }));
const answer = await askUser({ header: 'Verdict', question, options, timeoutMs });
if (answer.label === 'Keep as a memory') {
  // Replacing nothing, the write takes a free name and leaves an earlier verdict alone.
  await memory.write({ name: `decision ${question}`, type: 'reference', description: question, body: verdict, replaces: '' });
}
return verdict;

/**
 * Answers the question to weigh, or null when the user cancels or gives no single answer.
 */
async function askForQuestion() {
  const options = [
    { label: 'Show me an example', description: 'Should a small team keep its two services in one repository?' },
    { label: 'Cancel' },
  ];
  const question = 'Which decision shall be weighed? Type it as your own answer, with the options that you see.';
  const { kind, label, notes } = await askUser({ header: 'Decision', question, options, timeoutMs });
  if (kind !== 'single' || label === 'Cancel') return null;
  // For the example, the description is the real question, so it replaces the label. Otherwise the
  // label is the typed answer. Notes, if there are any, follow after a space.
  return [label === options[0].label ? options[0].description : label, notes].filter(Boolean).join(' ');
}
