/*
 * Lays out an after-action report as a scrolling column of labelled sections, purely from its
 * props. Signals and counts are drawn in any case, while the other sections appear only when they
 * have something to show. Signals, recommendations and timeline entries share one row component,
 * Finding, and both groups of counts share the pill grid.
 */
import type { ReactNode } from 'react';
import type {
  AfterActionReport,
  AfterActionTimelineItem,
  AfterActionToolItem,
  EventSeverity,
  HarnessRecommendation,
} from '#bridge';
import { Card, SectionHeader, StatusDot } from '#ui/kit';
import { BodyScroller } from '../tool-panel/body';
import styles from './after-action.module.css';
import { formatDuration, formatTime } from './texts';

/**
 * Taken from the front of recentTools, so a longer list loses its tail.
 */
const TOOL_COUNT = 16;
/**
 * Taken from the end of the timeline through a negative slice: of 100 events, those at index 60 to
 * 99 are shown, still in their given order.
 */
const EVENT_COUNT = 40;

interface ReportProps {
  report: AfterActionReport;
  recommendations: HarnessRecommendation[];
}

/**
 * Causes are keyed by their title, which therefore has to be unique within a report.
 */
export function Report({ report, recommendations }: ReportProps) {
  // The world-model section is left out when its values are all zero; one count above zero brings
  // in the six pills, zeros included.
  const { causes, counts, worldModel, latestUserPrompt, latestAssistantText, recentTools, timeline } = report;
  return (
    <BodyScroller className={styles.report}>
      <Section label="Signals">
        {causes.map(({ severity, title, detail }) => (
          <Finding key={title} severity={severity} title={<span className="label">{title}</span>} detail={detail} />
        ))}
      </Section>
      <Section label="Counts">
        <CountPills
          counts={{
            Messages: counts.messages,
            Prompts: counts.userPrompts,
            Assistant: counts.assistantTurns,
            Empty: counts.emptyAssistantTurns,
            'Tool turns': counts.toolRequestTurns,
            'Tool errors': counts.toolErrors,
            'Chat errors': counts.chatErrors,
            Events: counts.events,
          }}
        />
      </Section>
      {Object.values(worldModel).some((count) => count > 0) && (
        <Section label="World model">
          <CountPills
            counts={{
              verdicts: worldModel.verdicts,
              repairs: worldModel.repairs,
              downgrades: worldModel.downgrades,
              continues: worldModel.followThroughContinues,
              'goals met': worldModel.goalsMet,
              'goals unmet': worldModel.goalsUnmet,
            }}
          />
        </Section>
      )}
      {recommendations.length > 0 && (
        <Section label="Recommendations">
          {recommendations.map(({ id, severity, title, description, suggestion }) => (
            <Finding key={id} severity={severity} title={<span className="label">{title}</span>} detail={description}>
              <p className="hint toned" data-tone="accent">
                {suggestion}
              </p>
            </Finding>
          ))}
        </Section>
      )}
      {(latestUserPrompt || latestAssistantText) && (
        <Section label="Last visible context">
          {latestUserPrompt && <Quote author="User" text={latestUserPrompt} />}
          {latestAssistantText && <Quote author="Assistant" text={latestAssistantText} />}
        </Section>
      )}
      {recentTools.length > 0 && (
        <Section label="Recent tools">
          {recentTools.slice(0, TOOL_COUNT).map((tool) => (
            <ToolRow key={tool.id} {...tool} />
          ))}
        </Section>
      )}
      {timeline.length > 0 && (
        <Section label="Timeline">
          {timeline.slice(-EVENT_COUNT).map((event) => (
            <TimelineRow key={event.id} {...event} />
          ))}
        </Section>
      )}
    </BodyScroller>
  );
}

/**
 * The label serves as the visible heading and as the accessible name of the section, so the two
 * can't drift apart.
 */
function Section({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section aria-label={label}>
      <SectionHeader heading="h3" label={label} />
      <div className={`stack break ${styles.content}`}>{children}</div>
    </section>
  );
}

interface FindingProps {
  severity: EventSeverity;
  /**
   * A node rather than a string, because callers fill it differently: a plain label for a signal,
   * a type and a time for a timeline entry.
   */
  title: ReactNode;
  detail: string;
  children?: ReactNode;
}

/**
 * Errors and warnings keep their own dot tone; any other severity falls back to the accent tone.
 * The severity also goes along as the dot's label, so it isn't told by colour alone.
 */
function Finding({ severity, title, detail, children }: FindingProps) {
  return (
    <div className={styles.finding}>
      <StatusDot tone={severity === 'error' || severity === 'warning' ? severity : 'accent'} label={severity} />
      <p className="inline">{title}</p>
      <p className="hint">{detail}</p>
      {children}
    </div>
  );
}

/**
 * The keys of the record are both the captions and the React keys, and the pills follow the order
 * in which the caller wrote them.
 */
function CountPills({ counts }: { counts: Record<string, number> }) {
  return (
    <div className={styles.pills}>
      {Object.entries(counts).map(([label, count]) => (
        <Card key={label} density="flush" className={styles.pill}>
          <p className={styles.figure}>{count}</p>
          <p className="caption truncate" title={label}>
            {label}
          </p>
        </Card>
      ))}
    </div>
  );
}

function Quote({ author, text }: { author: string; text: string }) {
  return (
    <Card density="compact">
      <h4 className="caption">{author}</h4>
      <p className={styles.quote}>{text}</p>
    </Card>
  );
}

/**
 * An error preview takes precedence over a result preview, and it alone sets the error tone; with
 * neither, the box is left out. Missing arguments are shown as an empty object.
 */
function ToolRow({ name, status, durationMs, argsPreview, errorPreview, resultPreview }: AfterActionToolItem) {
  // Anything but 'error' and 'denied' counts as success here, so a new status would get the
  // success tone until it has a branch.
  const tone = status === 'error' ? 'error' : status === 'denied' ? 'warning' : 'success';
  return (
    <div>
      <p className="inline">
        <span className="mono grow truncate" title={name}>
          {name}
        </span>
        <span className="caption toned" data-tone={tone}>
          {status}
        </span>
        <span className="caption">{formatDuration(durationMs)}</span>
      </p>
      <p className="caption truncate">
        <code>{argsPreview || '{}'}</code>
      </p>
      {(errorPreview || resultPreview) && (
        <p className={styles.preview} data-tone={errorPreview ? 'error' : undefined}>
          {errorPreview || resultPreview}
        </p>
      )}
    </div>
  );
}

/**
 * Passes the event's type and time to Finding as its title, so an entry gets the same dot and
 * detail line as a signal.
 */
function TimelineRow({ severity, at, type, summary }: AfterActionTimelineItem) {
  const title = (
    <>
      <span className="mono grow truncate">{type}</span>
      <time className="caption">{formatTime(at)}</time>
    </>
  );
  return <Finding severity={severity} title={title} detail={summary} />;
}
