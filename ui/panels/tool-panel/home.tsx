/*
 * Offers the first tools as buttons, and the plan as one more when the current task has a plan
 * with steps. Each button only names its tool to the UI store, which is also where the task is
 * read from.
 */
import { FileDiff, FolderTree, Globe, Layers, ListChecks } from 'lucide-react';
import { Button } from '#ui/kit';
import { TOOL_LABELS, usePlanStore, useUiStore } from '#ui/state';
import styles from './tool-panel.module.css';

const FIRST_TOOLS = [
  ['files', FolderTree],
  ['browser', Globe],
  ['artifacts', Layers],
  ['review', FileDiff],
] as const;

/** Stands in the panel while no tab is active. */
export function RightPanelHome() {
  const taskId = useUiStore((ui) => ui.activeRightPanelConvId);
  // The plan store holds a single snapshot, and it may be that of another task. Then this gives
  // null and the plan button is left out, so one task never shows the progress of another.
  const plan = usePlanStore(({ snapshot }) => (snapshot?.conversationId === taskId ? snapshot : null));
  const awaitsApproval = usePlanStore((store) => store.planModeActive);
  const { setActiveTool } = useUiStore.getState();

  return (
    <div className={styles.home}>
      <p>Open a file, page, artifact, or review beside this task.</p>
      <div className={styles.firstTools}>
        {FIRST_TOOLS.map(([tool, icon]) => (
          <Button key={tool} variant="secondary" size="lg" icon={icon} onClick={() => setActiveTool(tool)}>
            {TOOL_LABELS[tool]}
          </Button>
        ))}
      </div>
      {plan && plan.steps.length > 0 && (
        <Button icon={ListChecks} tone={awaitsApproval ? 'warning' : undefined} onClick={() => setActiveTool('plan')}>
          {awaitsApproval ? 'Plan awaiting approval' : `Plan: ${plan.totals.done}/${plan.totals.total} complete`}
        </Button>
      )}
      <p className="hint">Use + for terminal, sources, task tools, and editor access.</p>
    </div>
  );
}
