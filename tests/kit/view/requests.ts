import { errorMessage, type IpcResult, type Off, type Request } from '#bridge';
import { hold } from '../../provider/script';

/** Without a result, the request goes on to its usual answer. */
type Rule = (...args: unknown[]) => Promise<IpcResult | undefined>;

/** Records the page's requests, and lets a test delay, refuse or answer them. */
export function createRequestRules() {
  const requests: { channel: string; args: unknown[] }[] = [];
  const answers = new Map<string, Rule>();
  /** Each is used up by one request. */
  const upcoming: { channel: string; rule: Rule }[] = [];

  async function consult(channel: string, ...args: unknown[]): Promise<IpcResult | undefined> {
    requests.push({ channel, args });
    const index = upcoming.findIndex((next) => next.channel === channel);
    const [next] = index < 0 ? [] : upcoming.splice(index, 1);
    // Every request waits equally long here, so those that are not held keep their order.
    return (await next?.rule(...args)) ?? (await answers.get(channel)?.(...args));
  }

  function forget(): void {
    requests.length = 0;
    upcoming.length = 0;
    answers.clear();
  }

  const controls = {
    /** Every request of the page, in the order of arrival. A test may empty the list. */
    requests,
    /** The arguments of each such request so far, as its handler gets them. */
    sent: <Sent extends unknown[]>({ channel }: Request<never, unknown, Sent>) =>
      requests.filter((request) => request.channel === channel).map(({ args }) => args as Sent),
    /** Answers in place of the real handler from now on. What `handler` throws is the failure. */
    answer<Data, Sent extends unknown[]>(
      { channel }: Request<never, Data, Sent>,
      handler: NoInfer<(...args: Sent) => Data | Promise<Data>>,
    ): Off {
      answers.set(channel, async (...args) => {
        try {
          return { success: true, data: (await handler(...(args as Sent))) ?? null };
        } catch (error) {
          return { success: false, error: errorMessage(error) };
        }
      });
      return () => void answers.delete(channel);
    },
    /** The next such request fails with this text, and reaches no handler. */
    refuseNext({ channel }: Request, error: string): void {
      upcoming.push({ channel, rule: async () => ({ success: false, error }) });
    },
    /** The next such request waits before its handler, until the test releases or refuses it. */
    holdNext({ channel }: Request) {
      const [arrival, pause] = [hold(), hold()];
      let refusal: IpcResult | undefined;
      const rule = () => {
        arrival.release();
        return pause.wait.then(() => refusal);
      };
      upcoming.push({ channel, rule });
      return {
        arrived: arrival.wait,
        release: pause.release,
        refuse(error: string): void {
          refusal = { success: false, error };
          pause.release();
        },
      };
    },
  };
  return { controls, consult, forget };
}
