import type { Off } from '#bridge';

/** Named events whose subscriptions return their disposer. Listeners run in the order they were added. */
export function createEmitter<Name extends string>() {
  const entries = new Set<{ name: Name; listener: (...args: never[]) => void }>();
  return {
    on(name: Name, listener: (...args: never[]) => void): Off {
      const entry = { name, listener };
      entries.add(entry);
      return () => void entries.delete(entry);
    },
    emit(name: Name, ...args: unknown[]): void {
      for (const entry of [...entries]) if (entry.name === name) entry.listener(...(args as never[]));
    },
    /** Answers whether a listener called `preventDefault`. */
    emitPreventable(name: Name): boolean {
      let prevented = false;
      const preventDefault = () => {
        prevented = true;
      };
      this.emit(name, { preventDefault });
      return prevented;
    },
  };
}
