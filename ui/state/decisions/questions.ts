import { create } from 'zustand';
import type { AskUserAnswer, AskUserQuestion } from '#bridge';
import { request } from '../request';
import { toast } from '../toasts';

interface QuestionsStore {
  /** In the order of asking. The dialog shows the first. */
  questions: AskUserQuestion[];
  add(question: AskUserQuestion): void;
  /** The question goes at once. An answer that does not get through becomes a warning. */
  respond(requestId: string, answer: AskUserAnswer): Promise<void>;
  /** No event says that a question has timed out or was stopped, so the back end is asked which still wait. */
  dropEnded(): Promise<void>;
}

/** What models, servers and workflows have asked the user. */
export const useQuestionsStore = create<QuestionsStore>((set, get) => {
  function drop(ids: string[]): void {
    if (ids.length > 0) set({ questions: get().questions.filter(({ requestId }) => !ids.includes(requestId)) });
  }

  return {
    questions: [],

    add(question) {
      const { questions } = get();
      if (questions.some(({ requestId }) => requestId === question.requestId)) return;
      set({ questions: [...questions, question].sort((a, b) => a.askedAt - b.askedAt) });
    },

    async respond(requestId, answer) {
      drop([requestId]);
      const sent = await request(window.api.askUser.respond({ requestId, answer }));
      if (!sent.success) toast.warning(`Your answer could not be sent: ${sent.error}`);
      else if (!sent.data.matched) toast.warning('The question had already ended. Your answer was not delivered.');
    },

    async dropEnded() {
      // A question that arrives meanwhile may be missing from the list, and has not ended.
      const known = get().questions.map(({ requestId }) => requestId);
      const waiting = await request(window.api.askUser.list());
      if (waiting.success) drop(known.filter((id) => !waiting.data.some(({ requestId }) => requestId === id)));
    },
  };
});
