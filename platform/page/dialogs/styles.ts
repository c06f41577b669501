/**
 * Holds the row height of the list and the stylesheet that the stage puts into its shadow root.
 * The host resets what it would inherit, except colour scheme and font, but `all` leaves custom
 * properties alone, so the theme's variables still arrive. The dialog maps them to short names
 * with fallbacks: `--surface` is `--bg-secondary` if set, otherwise `#fafafa` or `#202429`. The
 * height is inserted into the option rule, and with `border-box` a row is exactly 30 pixels,
 * padding included; script that reckons with rows must use this constant. The margin of -12px on
 * an empty `.problem` cancels the dialog's 12px gap.
 */
export const ROW_HEIGHT_PX = 30;

/** The colours are the interface's theme where it has set one; otherwise they follow its colour scheme. */
export const STYLES = `
  :host { all: initial !important; color-scheme: inherit !important; font-family: inherit !important; }
  * { box-sizing: border-box; }
  [hidden] { display: none !important; }

  dialog {
    --surface: var(--bg-secondary, light-dark(#fafafa, #202429));
    --well: var(--bg-primary, light-dark(#ffffff, #17191c));
    --line: var(--border, light-dark(#d4d7dc, #363c44));
    --ink: var(--text-primary, light-dark(#202124, #e9ebef));
    --quiet: var(--text-muted, light-dark(#59636d, #a5acb7));
    --highlight: var(--accent, light-dark(#536d8a, #96c7fa));
    --hover: color-mix(in srgb, var(--ink) 7%, transparent);
    display: flex; flex-direction: column; gap: 12px;
    max-width: calc(100vw - 32px); max-height: calc(100vh - 32px); padding: 20px;
    border: 1px solid var(--line); border-radius: 12px; outline: 0;
    font-size: 13px; line-height: 1.5; color: var(--ink); background: var(--surface);
    box-shadow: 0 16px 48px rgb(0 0 0 / 0.3);
  }
  dialog::backdrop { background: rgb(0 0 0 / 0.4); }
  h1 { display: flex; align-items: center; gap: 10px; margin: 0; font-size: 15px; font-weight: 600; }
  p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; }
  svg {
    flex: none; width: 16px; height: 16px;
    fill: none; stroke: currentColor; stroke-width: 1.25; stroke-linecap: round; stroke-linejoin: round;
  }
  footer, label, .bar { display: flex; align-items: center; gap: 8px; }
  footer { flex-wrap: wrap; justify-content: end; margin-top: 4px; }
  footer .bar { gap: 14px; margin-right: auto; }
  label { color: var(--quiet); white-space: nowrap; user-select: none; }

  button, select, input:not([type]) {
    height: 32px; padding: 0 10px; border: 1px solid var(--line); border-radius: 7px;
    font: inherit; color: var(--ink); background: var(--well);
  }
  input:not([type]) { flex: 1; min-width: 0; }
  input[type] { margin: 0; accent-color: var(--highlight); }
  button {
    flex: none; max-width: 280px; padding: 0 14px; overflow: hidden;
    white-space: nowrap; text-overflow: ellipsis; background: none; cursor: pointer;
  }
  button:hover { background: var(--hover); }
  button:disabled, button[aria-disabled='true'] { opacity: 0.45; pointer-events: none; }
  button.icon { display: grid; place-items: center; width: 32px; padding: 0; }
  button.primary {
    border-color: transparent; font-weight: 600;
    color: var(--accent-foreground, light-dark(#ffffff, #111111)); background: var(--highlight);
  }
  button.primary:hover { background: color-mix(in srgb, var(--highlight) 88%, var(--ink)); }
  footer button { min-width: 84px; }
  :focus-visible { outline: 2px solid var(--highlight); outline-offset: 2px; }
  input:not([type]):focus, .entries:focus-visible { border-color: var(--highlight); outline: 0; }

  .message { width: 480px; }
  .message h1 svg { width: 20px; height: 20px; }
  .message .question { color: var(--highlight); }
  .message .warning { color: var(--warning, light-dark(#875b00, #c9853b)); }
  .text { display: grid; gap: 10px; overflow-y: auto; font-size: 14px; }
  .detail { padding: 10px 12px; border: 1px solid var(--line); border-radius: 7px; font-size: 13px; background: var(--well); }

  .chooser { width: 700px; height: 560px; }
  .problem { color: var(--error, light-dark(#b42318, #d77979)); }
  .problem:empty { margin-top: -12px; }
  .entries {
    position: relative; flex: 1; min-height: 60px; overflow-y: auto; overflow-anchor: none;
    border: 1px solid var(--line); border-radius: 7px; background: var(--well);
    scrollbar-width: thin; user-select: none;
  }
  .entries::before {
    content: attr(data-note); position: absolute; inset: 0; display: grid; place-items: center;
    color: var(--quiet); pointer-events: none;
  }
  [role='option'] { display: flex; align-items: center; gap: 10px; height: ${ROW_HEIGHT_PX}px; padding: 0 12px; }
  [role='option'] span { overflow: hidden; white-space: nowrap; text-overflow: ellipsis; }
  [role='option']:hover { background: var(--hover); }
  [role='option'][aria-selected='true'] { background: color-mix(in srgb, var(--highlight) 22%, transparent); }
  .entries:focus-visible .cursor { box-shadow: inset 2px 0 var(--highlight); }
  .folder { color: var(--highlight); fill: color-mix(in srgb, var(--highlight) 25%, transparent); }
  .file { color: var(--quiet); }
`;
