/*
 * Shows the switch for recurring loops and the ceilings that bound them. Each ceiling is a
 * `NumberSetting`, which reads its own setting, converts it to the unit on display and converts
 * back on commit. The page itself therefore follows only the switch. `rule` judges the figure as
 * shown, before it is scaled to the stored unit.
 */
import { classes, SettingsSection } from '#ui/kit';
import { SettingsPage, SwitchRow, useSetting, wholeNumber } from '../controls';
import styles from './behaviour.module.css';
import { MINUTE_MS, NumberSetting } from './number-setting';

/**
 * The commands are written as string expressions because a bare `<task>` would be parsed as a JSX
 * element. Each {' '} keeps a space that JSX would otherwise drop at the line break.
 */
const INTRODUCTION = (
  <>
    Recurring loops run a turn on a cadence — <code>interval</code>, <code>self-paced</code>, or autonomous{' '}
    <code>work-the-backlog</code> — and can keep going with the window closed. Loops are an extension beyond the model
    generation that Oskavel was first built for, so they ship <strong>off by default</strong>. Start one with{' '}
    <code>{'/loop <task>'}</code>, <code>{'/loop 5m <task>'}</code>, or <code>{'/loop --auto <mission>'}</code>; manage
    them in the right-panel Loops pill.
  </>
);

/**
 * Max wall-clock is stored in milliseconds but edited in minutes: typing 90 stores 90 × 60,000 =
 * 5,400,000. Without `scale` the figure would be stored as 90 ms. The other ceilings are stored
 * just as they are shown, the runaway floor in seconds included.
 */
export function LoopSettings() {
  // Turning loops off adds a dimming class to the ceilings but passes the rows no disabled prop,
  // and it leaves their stored numbers alone. They apply again unchanged when the switch goes back
  // on.
  const [enabled, setEnabled] = useSetting('loopsEnabled');
  return (
    <SettingsPage title="Loops" description={INTRODUCTION}>
      <SettingsSection>
        <SwitchRow
          label="Enable loops"
          hint={
            enabled
              ? 'On — loops can be created and will run. Automations run on their schedules.'
              : 'Off — /loop and loop creation are refused. Automations do not run on their schedules.'
          }
          checked={enabled}
          onChange={setEnabled}
        />
      </SettingsSection>
      <SettingsSection title="Ceilings (applied to every new loop)" className={classes(!enabled && styles.dimmed)}>
        <NumberSetting
          setting="loopMaxIterations"
          label="Max iterations"
          unit="iterations"
          rule={wholeNumber(1)}
          hint="Hard stop: a loop ends after this many iterations regardless of backlog. The primary runaway guard."
        />
        <NumberSetting
          setting="loopMaxWallclockMs"
          label="Max wall-clock"
          unit="minutes"
          scale={MINUTE_MS}
          rule={wholeNumber(1)}
          hint="Hard stop: a loop ends once its iterations have run for this long in total. The time between iterations does not count."
        />
        <NumberSetting
          setting="loopTokenBudget"
          label="Token budget"
          unit="tokens (0 = off)"
          rule={wholeNumber(0)}
          hint="Soft guard: a loop stops once the estimated tokens spent crosses this. The estimate is chars/4 of the sent context + reply. Multi-round tool turns undercount the re-sent stack, so iteration + wall-clock are the hard caps. 0 = iteration-bounded only."
        />
        <NumberSetting
          setting="loopMaxConcurrent"
          label="Max concurrent loops"
          unit="loops"
          rule={wholeNumber(1)}
          hint="How many loops may advance per scheduler tick. 1 keeps providers from being hammered by parallel loops."
        />
        <NumberSetting
          setting="loopMinIntervalSeconds"
          label="Runaway floor"
          unit="seconds"
          rule={wholeNumber(1)}
          hint="A loop (or the model via loop_control) cannot schedule its next iteration sooner than this. Prevents a tight self-scheduling spin."
        />
      </SettingsSection>
    </SettingsPage>
  );
}
