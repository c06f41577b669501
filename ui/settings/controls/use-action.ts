import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { IpcResult } from '#bridge';
import { confirmAction, controlsIn } from '#ui/kit';
import { requestOrToast, toast } from '#ui/state';

export interface Change<Data = unknown> {
  /** A question to ask first. */
  confirm?: string;
  request(): Promise<IpcResult<Data>>;
  /** Leads the error toast: "<failure>: <error>". */
  failure: string;
  success?: string;
  /** Runs after a success, while the action still counts as busy: the place to reload. */
  after?(data: Data): unknown;
}

export type Action = ReturnType<typeof useAction>;

/** Runs the actions of a page or card. Each has a key, which marks it as busy and keeps it from starting twice. */
export function useAction() {
  const running = useRef(new Set<string>());
  const [busyKeys, setBusyKeys] = useState<string[]>([]);

  async function run(key: string, work: () => Promise<unknown>, question?: string): Promise<void> {
    const keepFocus = noteFocus();
    if (question && !(await confirmAction(question))) return;
    if (running.current.has(key)) return;
    running.current.add(key);
    setBusyKeys([...running.current]);
    try {
      await work();
    } finally {
      running.current.delete(key);
      flushSync(() => setBusyKeys([...running.current]));
      keepFocus();
    }
  }

  /** The usual action: one request, and a toast for how it ended. */
  function send<Data>(key: string, { confirm, request, failure, success, after }: Change<Data>): Promise<void> {
    const work = async () => {
      const answer = await requestOrToast(request(), failure);
      if (!answer.success) return;
      if (success) toast.success(success);
      await after?.(answer.data);
    };
    return run(key, work, confirm);
  }

  const isBusy = (key: string) => busyKeys.includes(key);
  const anyBusy = busyKeys.length > 0;

  /** The props of a button among several that run one at a time: busy for its own action, disabled for another's. */
  function button(key: string, available = true) {
    return { busy: isBusy(key), disabled: !isBusy(key) && (anyBusy || !available) };
  }

  return { run, send, isBusy, anyBusy, button };
}

/**
 * An action may disable or remove its own button. The answered function then moves the focus to the same button of the
 * next row (marked `data-row`) if the row is gone, or else to the nearest control before it.
 */
function noteFocus(): () => void {
  const origin = document.activeElement;
  const page = origin?.closest<HTMLElement>('[role="tabpanel"]');
  if (!(origin instanceof HTMLElement) || !page) return () => {};
  const controls = controlsIn(page);
  const before = controls.slice(0, controls.indexOf(origin) + 1).reverse();
  const row = origin.closest('[data-row]');
  const placeFromEnd = row ? controlsIn(row).indexOf(origin) - controlsIn(row).length : 0;
  const neighbours = [row?.nextElementSibling, row?.previousElementSibling];
  const text = origin.textContent;

  function sameButtonIn(other: Element) {
    const candidates = controlsIn(other);
    return candidates.find((control) => text && control.textContent === text) ?? candidates.at(placeFromEnd);
  }

  return () => {
    if (!page.isConnected || !focusIsLost(page)) return;
    const inNeighbours = neighbours.map((other) => other?.matches('[data-row]') && sameButtonIn(other));
    for (const control of [...(row?.isConnected ? [] : inNeighbours), ...before, page]) {
      if (control) control.focus();
      if (document.activeElement === control && !focusIsLost(page)) return;
    }
  };
}

function focusIsLost(page: HTMLElement): boolean {
  const focused = document.activeElement;
  return !focused || focused.matches(':disabled') || (focused !== page && focused.contains(page));
}
