// Every primitive in each of its states. The test puts what is marked `data-force` into that state.

import {
  ArrowUp,
  Copy,
  Ellipsis,
  FileDiff,
  FileText,
  Folder,
  GitBranch,
  Pin,
  Search,
  Shield,
  SquarePen,
  ThumbsUp,
  X,
} from 'lucide-react';
import { Fragment, type ReactNode, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import * as Kit from '#ui/kit';
import styles from './look.test-page.module.css';
import { contrastRatio } from './theme/colours';

export { applyThemePreset, getPreset } from '#ui/kit';

/**
 * `Tones` draws each entry as a badge, as plain text and as a button on a panel and a card, and as
 * a badge in a selected row, so a tone listed here has its contrast measured on those surfaces.
 * `as const` keeps the entries as literal types instead of `string`, which lets the compiler check
 * them against the `tone` props.
 */
const TONES = ['muted', 'accent', 'success', 'warning', 'error', 'info', 'secret'] as const;
/**
 * Eight letters times 25 make 200 characters without a space, so a line has no natural place to
 * break. A primitive that neither cuts nor breaks such a word pushes the page wider than its
 * window, which the test looks for at 800 pixels.
 */
const LONG_NAME = 'unbroken'.repeat(25);
/**
 * The attribute does nothing by itself. The test looks up `[data-force="hover"]` and forces
 * `:hover` on the match and on its direct parent, so a primitive has to pass extra attributes on
 * to an element of its own, or it is drawn at rest.
 */
const HOVER = { 'data-force': 'hover' };
/**
 * The test forces `:focus` and `:focus-visible` on the match and `:focus-within` on its parent.
 * The real focus does not move, which is why many elements can look focused at the same time.
 */
const FOCUS = { 'data-force': 'focus' };
/**
 * Given to controls whose state the sheet does not hold. The section header in `Lists`, for
 * example, keeps `expanded` whatever is clicked.
 */
const nothing = () => {};

function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="stack">
      <h2 className={styles.title}>{title}</h2>
      {children}
    </section>
  );
}

/**
 * Headings and cells are siblings in one container, and there is no row element. A row is only a
 * run of children as long as `columns`: with four headings, the fifth child after them begins the
 * second row. A missing or extra cell shifts all that follow. The heading text is also the React
 * key, so it must not repeat within one matrix.
 */
function Matrix({ columns, children }: { columns: string[]; children: ReactNode }) {
  return (
    <div className={styles.matrix}>
      {columns.map((column) => (
        <span key={column} className="caption">
          {column}
        </span>
      ))}
      {children}
    </div>
  );
}

function Controls() {
  // The entry with `undefined` shows what a button looks like when no variant is given. The text
  // doubles as the key of its row and has to stay unique. `as const` makes each entry a pair of
  // literals, so `variant` is not widened to `string`.
  const buttons = [
    ['primary', 'Allow'],
    ['secondary', 'Test'],
    [undefined, 'Edit'],
    ['danger', 'Delete'],
  ] as const;
  // Rows are wrapped in a `Fragment` because it carries a key without adding an element, which
  // leaves the four cells as direct children of the matrix. The toggles of one kind share a row,
  // so their order here has to match Off, On, Focus, Disabled. The disabled samples are drawn for
  // the screenshots, but `textContrasts` leaves them out.
  return (
    <>
      <Group title="Button, IconButton">
        <Matrix columns={['Rest', 'Hover', 'Focus', 'Disabled']}>
          {buttons.map(([variant, text]) => (
            <Fragment key={text}>
              <Kit.Button variant={variant}>{text}</Kit.Button>
              <Kit.Button variant={variant} {...HOVER}>
                {text}
              </Kit.Button>
              <Kit.Button variant={variant} {...FOCUS}>
                {text}
              </Kit.Button>
              <Kit.Button variant={variant} disabled>
                {text}
              </Kit.Button>
            </Fragment>
          ))}
        </Matrix>
        <div className="inline">
          <Kit.Button variant="secondary" size="sm">
            Small
          </Kit.Button>
          <Kit.Button variant="secondary" size="lg">
            Large
          </Kit.Button>
          <Kit.Button variant="secondary" busy>
            Testing...
          </Kit.Button>
          <Kit.Link className="push">Get a key →</Kit.Link>
        </div>
        <div className="inline">
          <Kit.IconButton icon={Copy} label="Copy" />
          <Kit.IconButton icon={Copy} label="Copy" {...HOVER} />
          <Kit.IconButton icon={Copy} label="Copy" {...FOCUS} />
          <Kit.IconButton icon={Copy} label="Copy" disabled />
          <Kit.IconButton icon={ThumbsUp} label="Good response" aria-pressed />
          <Kit.IconButton icon={ArrowUp} label="Send" variant="primary" />
          <Kit.SplitButton className="push" menu={{ label: 'Choose Steer or Queue' }}>
            Steer
          </Kit.SplitButton>
        </div>
      </Group>
      <Group title="TextField, Select, TextArea">
        <div className={styles.pair}>
          <Kit.TextField placeholder="Placeholder" />
          <Kit.TextField aria-label="Hover" value="Hover" {...HOVER} />
          <Kit.TextField aria-label="Focus" value="Focus" {...FOCUS} />
          <Kit.TextField aria-label="Disabled" value="Disabled" disabled />
          <Kit.TextField icon={Search} placeholder="Search tasks…" />
          <Kit.TextField type="password" aria-label="Key" value="not-a-real-key" />
          <Kit.Select
            aria-label="Scope"
            options={[
              { value: 'once', label: 'Just this once' },
              { value: 'always', label: 'Always', disabled: true },
            ]}
          />
          <Kit.Select aria-label="Model" options={[{ value: '', label: 'Loading…' }]} disabled />
        </div>
        <Kit.TextField label="Name" value="ledger-api" error='A project named "ledger-api" already exists.' />
        <Kit.TextArea rows={2} placeholder="Optional description..." />
      </Group>
      <Group title="Switch, Checkbox, Radio">
        <Matrix columns={['Off', 'On', 'Focus', 'Disabled']}>
          {Object.entries({ switch: Kit.Switch, box: Kit.Checkbox, radio: Kit.Radio }).map(([kind, Toggle]) => (
            <Fragment key={kind}>
              <Toggle aria-label="Off" checked={false} />
              <Toggle aria-label="On" checked />
              <Toggle aria-label="Focus" checked {...FOCUS} />
              <Toggle aria-label="Disabled" checked={false} disabled />
            </Fragment>
          ))}
        </Matrix>
      </Group>
      <Group title="Pre">
        <Kit.Pre>12 tests passed in 1.4s</Kit.Pre>
      </Group>
    </>
  );
}

function Lists() {
  const [view, setView] = useState('Selected');
  // The tab test relies on these names and this order: going left from "Files" must land on the
  // last entry, and closing "Files" must leave the other two. Each string serves as both id and
  // label, so a duplicate would make `onClose` remove two tabs at once.
  const [tabs, setTabs] = useState(['Files', 'Plan', 'delivery-attempts.migration.sql']);
  const [tab, setTab] = useState('Files');
  // Starts open so that the menu is on the sheet without a click. `onClose` sets it to false and
  // nothing here sets it back, so a menu that was closed stays away until the page is loaded
  // again.
  const [menuOpen, setMenuOpen] = useState(true);
  // Points at the empty div inside `menuRoom`. It is still null while the first render runs, so
  // the menu is handed the ref itself and not the element.
  const menuAnchor = useRef<HTMLDivElement>(null);
  // One element used by two rows. An element is only a description, so React mounts a separate
  // pair of buttons for each row, and they share no state.
  const actions = (
    <>
      <Kit.IconButton size="sm" icon={Pin} label="Pin" />
      <Kit.IconButton size="sm" icon={Ellipsis} label="Actions" />
    </>
  );
  return (
    <>
      <Group title="Segmented, Tabs">
        <Kit.Segmented
          label="View"
          value={view}
          onChange={setView}
          options={['Selected', 'Rest', 'Other', 'Disabled'].map((value) => ({
            value,
            label: value,
            disabled: value === 'Disabled',
          }))}
        />
        <Kit.Tabs
          label="Open things"
          tabs={tabs.map((id) => ({ id, label: id }))}
          activeId={tab}
          onSelect={setTab}
          onClose={(id) => setTabs(tabs.filter((other) => other !== id))}
        />
      </Group>
      <Group title="SectionHeader, ListRow">
        <Kit.Panel className={styles.padded}>
          <Kit.SectionHeader
            label="Section"
            trailing={<Kit.Badge variant="count">6</Kit.Badge>}
            expanded
            onToggle={nothing}
          />
          <Kit.ListRow icon={FileText} label="Rest" actions={actions} />
          <Kit.ListRow icon={FileText} label="Hover shows the actions" actions={actions} {...HOVER} />
          <Kit.ListRow icon={FileText} label="Focus" {...FOCUS} />
          <Kit.ListRow icon={FileText} label="Disabled" disabled />
          <Kit.ListRow label="Selected, with a name that is far too long for its row" detail="61 msg · 3h" selected />
        </Kit.Panel>
      </Group>
      <Group title="Badge, StatusDot">
        <div className="inline wrap" data-gap="6">
          <Kit.Badge variant="outline">Read</Kit.Badge>
          <Kit.Badge tone="warning">Write</Kit.Badge>
          <Kit.Badge tone="info">Network</Kit.Badge>
          <Kit.Badge tone="error">Destructive</Kit.Badge>
          <Kit.Badge tone="secret">Secret access</Kit.Badge>
          <Kit.Badge>worktree</Kit.Badge>
          <Kit.Badge tone="success">encrypted</Kit.Badge>
          <Kit.Badge variant="active">Active</Kit.Badge>
          <Kit.Badge variant="count" tone="accent">
            2 live
          </Kit.Badge>
          <Kit.Badge variant="count">12</Kit.Badge>
        </div>
        <div className="inline hint">
          <Kit.StatusDot hollow /> None <Kit.StatusDot tone="accent" pulse /> Working <Kit.StatusDot tone="warning" />{' '}
          Waiting <Kit.StatusDot tone="success" /> Done <Kit.StatusDot tone="error" /> Failed
        </div>
      </Group>
      <Group title="PopoverMenu">
        <div className={styles.menuRoom}>
          <div ref={menuAnchor} />
        </div>
        <Kit.PopoverMenu
          open={menuOpen}
          anchorRef={menuAnchor}
          onClose={() => setMenuOpen(false)}
          width={324}
          autoFocus={false}
          ariaLabel="Example"
        >
          <Kit.MenuSectionLabel>Section label</Kit.MenuSectionLabel>
          <Kit.MenuRow icon={SquarePen} label="New task" shortcut="Ctrl+N" />
          <Kit.MenuRow icon={Search} label="Hover or focus" shortcut="Ctrl+P" {...HOVER} />
          <Kit.MenuRow icon={Shield} label="Selected" selected />
          <Kit.MenuRow icon={GitBranch} label="With a submenu" hasSubmenu />
          <Kit.MenuRow icon={Folder} label="Disabled" disabled />
          <Kit.MenuSeparator />
          <Kit.MenuRow label="Opens outside" external />
          <Kit.MenuRow label="Delete" tone="warning" />
        </Kit.PopoverMenu>
      </Group>
    </>
  );
}

/**
 * The two choice cards have fixed `selected` values and no handler, so one stays chosen and the
 * other does not. The tests find "With a switch" and "Watchdog" by their labels, so renaming those
 * rows breaks the tests.
 */
function Cards() {
  // The switch and the number field get `defaultChecked` and `defaultValue`, not `checked` and
  // `value`, so they keep their own state and react to the user. The label test needs this to turn
  // the switch from on to off, and the wheel test expects the field to still read 60 afterwards.
  return (
    <>
      <Group title="Card, ChoiceCard, Progress">
        <div className={styles.pair} role="radiogroup" aria-label="Follow-up behavior">
          <Kit.ChoiceCard
            role="radio"
            selected
            label="Steer"
            description="Add input to the current turn at its next safe boundary."
          />
          <Kit.ChoiceCard
            role="radio"
            selected={false}
            label="Queue"
            description="Save input for the next turn without changing the current one."
          />
        </div>
        <Kit.Card className="stack">
          <div className="inline">
            <Kit.StatusDot tone="success" />
            <span className="label">Team gateway</span>
            <span className="hint push">Stored</span>
          </div>
          <div className="inline">
            <Kit.TextField className="grow" type="password" placeholder="Replace key..." />
            <Kit.Button>Show</Kit.Button>
          </div>
          <div className="inline">
            <Kit.Button variant="primary" size="sm" disabled>
              Save key
            </Kit.Button>
            <Kit.Button variant="secondary" size="sm">
              Test
            </Kit.Button>
            <Kit.Button variant="danger" size="sm">
              Delete
            </Kit.Button>
          </div>
        </Kit.Card>
        <Kit.Card className="stack" density="compact">
          <div className="inline">
            <Kit.Badge square="lg">RAG</Kit.Badge>
            <div className="grow">
              <p className="truncate">delivery-log-november.txt</p>
              <p className="caption">Embedding… 62% · 12.0 MB</p>
            </div>
            <Kit.IconButton size="sm" icon={X} label="Remove attachment" />
          </div>
          <Kit.Progress label="Indexing" percent={62} />
        </Kit.Card>
        <Kit.Card className="inline" density="compact" tone="error">
          <Kit.Badge square="sm">L</Kit.Badge>
          <div className="grow">
            <p className="label">shell_command</p>
            <p className="caption truncate">command="npm run lint"</p>
          </div>
          <Kit.Badge tone="warning">WRITE</Kit.Badge>
          <span className="caption">4s</span>
          <Kit.Icon icon={X} size="sm" tone="error" label="error" />
          <Kit.Caret />
        </Kit.Card>
      </Group>
      <Group title="SettingRow">
        <Kit.SettingsSection>
          <Kit.SettingRow label="With a switch" hint="The help says what changes.">
            <Kit.Switch defaultChecked />
          </Kit.SettingRow>
          <Kit.SettingRow label="With a select">
            <Kit.Select options={[{ value: 'workspace', label: 'This workspace' }]} />
          </Kit.SettingRow>
        </Kit.SettingsSection>
        <Kit.SettingsSection title="Provider stream">
          <Kit.SettingRow
            stacked
            label="Watchdog"
            hint="How long the stream may sit without a chunk."
            action={<Kit.Link size="sm">reset · 60s</Kit.Link>}
          >
            <div className="inline">
              <Kit.TextField type="number" width={88} defaultValue={60} />
              <span className="hint">seconds (0 = disable)</span>
            </div>
          </Kit.SettingRow>
        </Kit.SettingsSection>
      </Group>
    </>
  );
}

/**
 * Fails on each render, so the `ErrorBoundary` around it in `Feedback` has to show its fallback.
 * The return type is needed: without it the compiler infers `void`, and JSX does not accept such a
 * function as a component.
 */
function Broken(): ReactNode {
  // The error has to come from rendering, since React hands no errors from event handlers to an
  // error boundary.
  throw new Error('A card that cannot be drawn');
}

/**
 * The toasts are placed directly and not through `ToastStack`, so all four types are on the sheet
 * at once. The boundary at the end matters to the tests: they wait for its fallback, which
 * contains the `what` text "This panel", before they start.
 */
function Feedback() {
  return (
    <>
      <Group title="Toast">
        <Kit.Toast type="success" message="Saved to memory" onDismiss={nothing} />
        <Kit.Toast type="info" message="Mode: Auto-review" onDismiss={nothing} />
        <Kit.Toast type="warning" message="scan.tiff: file is too large" onDismiss={nothing} />
        <Kit.Toast type="error" message="Could not save settings. Unsaved changes were reverted." onDismiss={nothing} />
      </Group>
      <Group title="Banner">
        <Kit.Banner
          onDismiss={nothing}
          actions={
            <Kit.Button variant="secondary" size="sm">
              Restart
            </Kit.Button>
          }
        >
          Update available (v0.2.0) - restart to install.
        </Kit.Banner>
        <Kit.Banner tone="warning" onDismiss={nothing}>
          OS-level secret storage is unavailable — API keys and OAuth tokens fall back to plaintext on disk.
        </Kit.Banner>
        <Kit.Banner tone="error" onDismiss={nothing}>
          Add text or an attachment. Your draft is still editable.
        </Kit.Banner>
      </Group>
      <Group title="StateLine: empty, loading, error">
        <Kit.Panel className={styles.padded}>
          <Kit.StateLine>No pinned conversations.</Kit.StateLine>
          <Kit.StateLine state="loading">Loading changes…</Kit.StateLine>
          <Kit.StateLine state="error" onRetry={nothing} retryLabel="Retry task">
            Could not load task messages
          </Kit.StateLine>
        </Kit.Panel>
        <Kit.Panel>
          <Kit.StateLine fill icon={FileDiff}>
            Select a file to view its diff.
          </Kit.StateLine>
        </Kit.Panel>
        <Kit.Panel>
          <Kit.ErrorBoundary what="This panel" fill>
            <Broken />
          </Kit.ErrorBoundary>
        </Kit.Panel>
      </Group>
    </>
  );
}

/**
 * `Markdown` is given ready elements here and not source text, so this column shows how it dresses
 * plain tags such as lists, quotes and links. The code sample is a string in braces because JSX
 * would fold the line breaks of bare text into spaces, while `\n` in a string survives.
 */
function Prose() {
  return (
    <Group title="Markdown, CodeBlock, Table">
      <Kit.Markdown>
        <h2>Retries</h2>
        <p>
          Failed deliveries now get <strong>five attempts</strong>. The <em>wait</em> comes from <code>backoff</code> in{' '}
          <Kit.FileRef onOpen={nothing}>src/retry.ts:4</Kit.FileRef>.
        </p>
        <ul>
          <li>
            An item with <a href="#top">the retry guide</a>
          </li>
          <li>
            <input type="checkbox" checked disabled /> A finished step
          </li>
        </ul>
        <blockquote>A receiver is not hit in waves.</blockquote>
        <Kit.CodeBlock language="typescript" actions={<Kit.Button size="sm">Copy</Kit.Button>}>
          {'export function backoff(attempt: number) {\n  return Math.min(500 * 2 ** attempt, 30_000);\n}'}
        </Kit.CodeBlock>
        <Kit.Table>
          <thead>
            <tr>
              <th>Response</th>
              <th>Now</th>
            </tr>
          </thead>
          <tbody>
            <tr>
              <td>429 or 5xx</td>
              <td>Retried, then kept as failed</td>
            </tr>
          </tbody>
        </Kit.Table>
      </Kit.Markdown>
    </Group>
  );
}

function Review() {
  // The handle and the panel share this value: `onResize` writes it, and it returns as the
  // handle's `size` and the panel's height. The start equals `bounds.default`, and the resize test
  // counts from it.
  const [height, setHeight] = useState(200);
  // The handle sits above the panel it sizes, so `direction` is -1: moving up by 30 takes 200 to
  // 230, and moving much further stops at 260. The diff lines keep the first character of the
  // unified format, a space for context, a minus for removed and a plus for added. The labelled
  // checkbox gets no `checked`, so a click on its hint can tick it.
  return (
    <Group title="Toolbar, DiffLine, ResizeHandle">
      <Kit.ResizeHandle
        label="Panel height"
        axis="y"
        direction={-1}
        size={height}
        onResize={setHeight}
        bounds={{ min: 120, max: 260, default: 200 }}
      />
      <Kit.Panel style={{ height }}>
        <Kit.Toolbar ruled>
          <Kit.Button size="sm" plain caret="down">
            <Kit.Logo /> Oskavel
          </Kit.Button>
          <Kit.Button className="push" variant="secondary" icon={SquarePen}>
            New task
          </Kit.Button>
        </Kit.Toolbar>
        <Kit.DiffHunkHeader header="@@ -1,3 +1,3 @@" actions={<Kit.Button size="sm">Fix this →</Kit.Button>} />
        <Kit.DiffLine line=" import { sign } from './sign';" />
        <Kit.DiffLine line="-import { sendOnce } from './send-once';" />
        <Kit.DiffLine line="+import { post } from './http';" />
      </Kit.Panel>
      <Kit.Checkbox label="With a label" hint="And a line that explains it." />
      <Kit.Radio label="A disabled choice" disabled />
      <Kit.Select variant="quiet" aria-label="Project" options={[{ value: 'all', label: 'All projects' }]} />
    </Group>
  );
}

function Tones() {
  // The same array goes into both the panel and the card below, and each place mounts its own
  // copy. `data-tone` on the text also gives `textContrasts` the tone to print beside a weak
  // ratio.
  const tones = TONES.map((tone) => (
    <div key={tone} className="inline">
      <Kit.Badge tone={tone}>badge</Kit.Badge>
      <span className="toned" data-tone={tone}>
        {tone}
      </span>
      <Kit.Button className="push" size="sm" plain tone={tone}>
        button
      </Kit.Button>
    </div>
  ));
  return (
    <Group title="Tones on each surface">
      <Kit.Panel className={styles.padded}>{tones}</Kit.Panel>
      <Kit.Card density="compact">{tones}</Kit.Card>
      <Kit.ListRow
        selected
        label=""
        trailing={TONES.map((tone) => (
          <Kit.Badge key={tone} tone={tone}>
            12
          </Kit.Badge>
        ))}
      />
    </Group>
  );
}

/**
 * Puts the unbreakable word into the slots where names, details or messages from outside can land,
 * next to icons, badges and buttons that take up room of their own. A primitive that shows such
 * text belongs here too, or the sideways scroll test does not cover it.
 */
function LongNames() {
  return (
    <Group title="Long names">
      <Kit.SectionHeader label={LONG_NAME} trailing={<Kit.IconButton size="sm" icon={Ellipsis} label="More" />} />
      <Kit.ListRow
        label={LONG_NAME}
        detail={LONG_NAME}
        leading={<Kit.StatusDot tone="accent" />}
        trailing={<Kit.Badge variant="count">2</Kit.Badge>}
        fixedActions={<Kit.IconButton size="sm" icon={Pin} filled tone="accent" label="Unpin" />}
      />
      <Kit.MenuRow label={LONG_NAME} detail={LONG_NAME} shortcut="Ctrl+N" active />
      <Kit.Banner tone="success" onDismiss={nothing}>
        {LONG_NAME}
      </Kit.Banner>
      <Kit.Toast type="error" message={LONG_NAME} onDismiss={nothing} />
      <Kit.StateLine state="error" onRetry={nothing}>
        {LONG_NAME}
      </Kit.StateLine>
      <Kit.ChoiceCard label="A choice" description={LONG_NAME} />
    </Group>
  );
}

/**
 * A column is drawn, photographed and measured only if it is listed here. The order of the entries
 * is the order on the sheet, and the function's name becomes the React key.
 */
const COLUMNS = { Controls, Lists, Cards, Feedback, Prose, Review, Tones, LongNames };

// Runs as soon as the module is loaded, so the page needs an element with the id `root` by then;
// the cast only quiets the compiler, and React throws on null. Each column is a component of its
// own, so a state change in one does not render the others again. The loop variable is written
// `Column` because JSX reads a lowercase tag as an HTML element.
createRoot(document.getElementById('root') as HTMLElement).render(
  <main className={styles.sheet}>
    {Object.entries(COLUMNS).map(([name, Column]) => (
      <div key={name} className="stack" data-gap="24">
        <Column />
      </div>
    ))}
  </main>,
);

/** The contrast of every text that can be read, against all the backgrounds beneath it. */
export function textContrasts(): { text: string; ratio: number }[] {
  // A single pixel serves as the colour calculator. The browser parses whatever notation the
  // computed style uses and blends translucent colours by itself. `willReadFrequently` suits the
  // canvas to being read back after each paint.
  const pixel = new OffscreenCanvas(1, 1).getContext('2d', {
    willReadFrequently: true,
  }) as OffscreenCanvasRenderingContext2D;
  // Returns what the pixel shows after this paint, not the colour passed in: half-transparent
  // black over white gives a middle grey. The result therefore depends on what was painted before,
  // and callers must paint from the back to the front.
  const paint = (colour: string) => {
    pixel.fillStyle = colour;
    pixel.fillRect(0, 0, 1, 1);
    // Drops the alpha, so the result is true only if something opaque was painted beneath, such as
    // the page's own background.
    const channels = [...pixel.getImageData(0, 0, 1, 1).data].slice(0, 3);
    // The padding keeps two digits for each channel: 10 becomes "0a", not "a". The channels 242,
    // 253, 252 give "#f2fdfc".
    return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
  };
  // Climbs to the root first and paints on the way back down, so each background lies over those
  // of its ancestors. A fully transparent one leaves the pixel as it was. The results of the inner
  // calls are ignored because the pixel itself carries the mixture, and the outermost call returns
  // the ground right behind the text.
  const paintGround = (element: Element): string => {
    if (element.parentElement) paintGround(element.parentElement);
    return paint(getComputedStyle(element).backgroundColor);
  };
  // Looks only at the element's own text nodes. Otherwise each wrapper would count for the text of
  // its descendants and be measured with a colour that may not be theirs. Nodes of pure white
  // space do not count.
  const hasText = (element: Element) =>
    [...element.childNodes].some((node) => node instanceof Text && node.data.trim());
  // Inputs are matched by selector because their text is a value and not a child node.
  // `label:has(:disabled)` drops the caption beside a disabled toggle, which `:disabled` alone
  // would miss because the caption is not inside the control. In `ratio` the ground must be
  // painted before the text colour: arguments are evaluated from left to right and share the
  // pixel, so a translucent text colour blends with its real ground.
  return [...document.body.querySelectorAll('*')]
    .filter(
      (element) =>
        (hasText(element) || element.matches('select, input:not([type="checkbox"], [type="radio"])')) &&
        element.checkVisibility(),
    )
    .filter((element) => !element.closest(':disabled, label:has(:disabled)'))
    .map((element) => ({
      text: `${element.closest('[data-tone]')?.getAttribute('data-tone') ?? ''} "${element.textContent.slice(0, 20)}"`,
      ratio: contrastRatio(paintGround(element), paint(getComputedStyle(element).color)),
    }));
}
