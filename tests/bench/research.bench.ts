// Research in the real program: how soon a run ends after Stop, and what a hostile page costs the back end.

import { chat, conversation, type ResearchStage, settings } from '#bridge';
import { connectToInternet, startInternet } from '../kit/internet';
import { playResearch, WAITING_STAGES } from '../kit/research';
import { installTinyModel } from '../kit/tiny-model';
import { startView } from '../kit/view/start';
import { startScriptedProvider } from '../provider/server';
import { figure, round } from './figures';
import { longestPauseMs } from './pauses';

const internet = await startInternet();
const program = await startView();

/** Runs research up to a stage in which nobody answers, and answers the time from Stop to the end of the run. */
async function stopAt(stage: ResearchStage, arrange?: () => void): Promise<number> {
  const provider = await startScriptedProvider();
  try {
    await program.call(settings.set, provider.settings);
    const conversationId = (await program.call(conversation.create, provider.model)).id;
    const reached = playResearch(provider, internet, stage);
    arrange?.();
    const sent = program.ask(chat.send, { conversationId, model: provider.model, content: '/research How long?' });
    await Promise.race([reached, sent]);
    const start = performance.now();
    if (!(await program.call(chat.cancel, conversationId))) throw new Error('The run had ended before Stop');
    await sent;
    return performance.now() - start;
  } finally {
    await provider.close();
  }
}

async function hostilePage(): Promise<void> {
  const start = performance.now();
  const pauseMs = await longestPauseMs(program, () =>
    stopAt('extracting-claims', () => internet.serve('https://d.example/', '<div>'.repeat(200_000))),
  );
  const seconds = round((performance.now() - start) / 1000);
  figure('research over a page of 1 MB of nested tags, longest pause', pauseMs, 'ms', `aim: 100; took ${seconds} s`);
}

try {
  installTinyModel(program.userData);
  await program.open();
  await program.inBackEnd(connectToInternet, internet.origin);
  for (const stage of WAITING_STAGES) {
    figure(`Stop of research while ${stage} to the end of the run`, await stopAt(stage), 'ms', 'aim: under 1000');
  }
  await hostilePage();
} finally {
  await program.stop();
  internet.close();
}
