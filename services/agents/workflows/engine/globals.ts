/**
 * Runs in the interpreter before the script, and gives it its globals. `host` reaches the functions of operations.ts.
 * The clock and chance are blocked, so that a resumed run makes the same calls as the first.
 */
export const WORKFLOW_GLOBALS = `(host, { meta, args, budgetTotal }) => {
  const blocked = (message) => { throw new Error('workflow: ' + message); };
  const noClock = () => blocked('Date.now / new Date() are blocked inside workflows; pass timestamps via args');
  function Date() { return new.target ? noClock() : blocked('new Date() is blocked'); }
  Date.now = noClock;
  Math.random = () => blocked('Math.random() is blocked inside workflows; vary inputs by index');

  async function parallel(thunks) {
    if (!Array.isArray(thunks)) throw new Error('parallel(thunks): thunks must be an array');
    const odd = thunks.findIndex((thunk) => typeof thunk !== 'function');
    if (odd >= 0) throw new Error('parallel(thunks): thunks[' + odd + '] is not a function');
    return Promise.all(thunks.map(async (thunk) => {
      try { return await thunk(); } catch { return null; }
    }));
  }

  async function pipeline(items, ...stages) {
    if (!Array.isArray(items)) throw new Error('pipeline(items, ...stages): items must be an array');
    return Promise.all(items.map(async (item, index) => {
      let value = item;
      for (const stage of stages) {
        if (typeof stage !== 'function') throw new Error('pipeline: every stage must be a function');
        try { value = await stage(value, item, index); } catch { return null; }
      }
      return value;
    }));
  }

  let lastTimer = 0;
  const timers = new Set();
  function setTimeout(callback, delay, ...values) {
    const id = ++lastTimer;
    timers.add(id);
    host('startTimer', id, Number(delay)).then(() => timers.delete(id) && callback(...values));
    return id;
  }
  function clearTimeout(id) {
    if (timers.delete(id)) host('stopTimer', id);
  }

  const awaited = (name) => async (...values) => host(name, ...values);

  Object.assign(globalThis, {
    meta, args, Date, parallel, pipeline, setTimeout, clearTimeout,
    setImmediate: (callback, ...values) => setTimeout(callback, 0, ...values),
    clearImmediate: clearTimeout,
    agent: awaited('agent'),
    askUser: awaited('askUser'),
    // Inside a record, arguments that are absent stay absent.
    workflow: async (reference, args) => host('workflow', { reference, args }),
    phase: (title) => { if (typeof title === 'string') host('phase', title); },
    log: (message) => { if (typeof message === 'string') host('log', message); },
    console: { log: (...values) => { host('log', values.map(String).join(' ')); } },
    memory: Object.freeze({ list: awaited('listMemory'), write: awaited('writeMemory'), delete: awaited('deleteMemory') }),
    budget: Object.freeze({
      total: budgetTotal,
      spent: () => host('spent'),
      remaining: () => host('remaining') ?? Infinity,
      byTier: () => host('byTier'),
    }),
  });
}`;
