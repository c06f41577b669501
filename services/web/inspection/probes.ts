// Fixed questions to a running page. No expression of a model's or of the page's own is ever evaluated.

import { redactSensitiveText } from '../observer/redact';
import type { Caller, TabArgs } from '../sessions/commands';
import { attach, evaluate, readSteadily, withinResultSize } from './page';

/**
 * Each value is source text for one self-invoking expression. The browser's answer must survive
 * JSON, so the probes copy fields one by one into plain objects. An SVG element's className is an
 * object and not a string, so it is reported as null. The keys also form the enum of
 * browser_runtime_inspect.
 */
export const RUNTIME_PROBES = {
  document_state: `(({ title, readyState, visibilityState, characterSet, contentType }) =>
    ({ url: location.href, title, readyState, visibilityState, characterSet, contentType }))(document)`,
  viewport: `(({ innerWidth, innerHeight, devicePixelRatio, scrollX, scrollY, visualViewport: seen }) => ({
    innerWidth, innerHeight, devicePixelRatio, scrollX, scrollY,
    visualViewport: seen
      ? { width: seen.width, height: seen.height, scale: seen.scale, offsetLeft: seen.offsetLeft, offsetTop: seen.offsetTop }
      : null,
  }))(window)`,
  active_element: `((element) => {
    if (!element) return null;
    const { x, y, width, height } = element.getBoundingClientRect();
    return {
      tagName: element.tagName,
      id: element.id || null,
      className: typeof element.className === 'string' ? element.className.slice(0, 500) : null,
      role: element.getAttribute('role'),
      ariaLabel: element.getAttribute('aria-label'),
      rect: { x, y, width, height },
    };
  })(document.activeElement)`,
};

const PERFORMANCE_METRICS = [
  ...['Timestamp', 'Documents', 'Frames', 'JSEventListeners', 'Nodes', 'LayoutCount', 'RecalcStyleCount'],
  ...['LayoutDuration', 'RecalcStyleDuration', 'ScriptDuration', 'TaskDuration', 'JSHeapUsedSize', 'JSHeapTotalSize'],
  ...['DomContentLoaded', 'NavigationStart'],
];

export async function inspectRuntime(args: TabArgs & { kind: keyof typeof RUNTIME_PROBES }, caller?: Caller) {
  const { kind } = args;
  // The type of kind binds only the compiler, while the arguments arrive at run time.
  // Object.hasOwn also rejects inherited names such as "toString", which the in operator would
  // accept.
  if (!Object.hasOwn(RUNTIME_PROBES, kind)) throw new Error('kind must be document_state, viewport, or active_element');
  const page = attach(args, caller);
  const inspection = await readSteadily(page, async () => ({
    kind,
    value: redactTexts(await evaluate(page, RUNTIME_PROBES[kind])),
  }));
  return withinResultSize(inspection, 'runtime inspection');
}

/**
 * The reviver visits nested values too, so a url or title inside the object is redacted, while
 * keys stay as they are. A null from active_element passes through, but undefined would make
 * JSON.parse throw.
 */
function redactTexts(value: unknown): unknown {
  return JSON.parse(JSON.stringify(value), (_, part) => (typeof part === 'string' ? redactSensitiveText(part) : part));
}

export async function inspectPerformance(args: TabArgs, caller?: Caller) {
  const page = attach(args, caller);
  const inspection = await readSteadily(page, async () => {
    // Awaited before the parallel reads, because metrics are collected only once the domain is
    // enabled.
    await page.send('Performance.enable', {});
    const [{ metrics }, layout] = await Promise.all([
      page.send('Performance.getMetrics'),
      page.send('Page.getLayoutMetrics'),
    ]);
    const allowed = metrics.filter(({ name }) => PERFORMANCE_METRICS.includes(name));
    // Turns [{ name: 'Nodes', value: 120 }] into { Nodes: 120 }. A listed metric that the browser
    // does not report is simply absent.
    return { metrics: Object.fromEntries(allowed.map(({ name, value }) => [name, value])), layout };
  });
  return withinResultSize(inspection, 'performance inspection');
}
