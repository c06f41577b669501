/** The colours and fonts are the interface's, whose variables reach into the shadow root. */
export const STYLES = `
:host { overflow: clip; }
* { box-sizing: border-box; }
canvas, .cover { position: absolute; inset: 0; width: 100%; height: 100%; }
/* After a change of its size, the last frame keeps its proportions until the next one has come. */
canvas { object-fit: cover; object-position: 0 0; }
textarea { position: absolute; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0; pointer-events: none; }
.cover { font: var(--type-body); color: var(--text-primary); }
.cover:has(section) { display: flex; align-items: start; justify-content: center; padding: 16px; background: var(--scrim); }
section, select, input, button {
  font: inherit; color: inherit; background: var(--bg-secondary);
  border: 1px solid var(--control-border); border-radius: var(--radius-md);
}
section, select { max-width: 100%; max-height: 100%; box-shadow: var(--shadow-popover); }
section { display: flex; flex-direction: column; gap: 12px; width: 400px; padding: 16px; }
h1, p { margin: 0; font: inherit; overflow-wrap: anywhere; }
h1 { font-weight: 600; }
p { overflow: auto; white-space: pre-wrap; }
footer { display: flex; justify-content: end; gap: 8px; }
input, button, option { padding: 4px 12px; }
select { position: absolute; overflow: auto; }
option:hover { background: var(--fill-hover); }
:is(input, button):focus-visible { outline: 2px solid var(--accent); }
`;
