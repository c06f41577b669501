/*
 * Fetches the after-action report of one conversation together with its harness recommendations
 * and shows them under a header with a refresh button. The outer component guards against a
 * missing task, and the inner one owns the state. Its load callback runs on mount, on a change of
 * task and on a click, asking for the report first and the recommendations second. While a reload
 * runs, the report already on screen stays there.
 */
import { useCallback, useEffect, useState } from 'react';
import type { AfterActionReport, HarnessRecommendation } from '#bridge';
import { Button, StateLine } from '#ui/kit';
import { request } from '#ui/state';
import type { BodyProps } from '../tool-panel/bodies';
import { BodyHeader } from '../tool-panel/body';
import { Report } from './report';

export function AfterActionPanel({ taskId }: BodyProps) {
  if (!taskId) return <StateLine fill>Open a conversation to view its after-action report.</StateLine>;
  return <ReportOfTask taskId={taskId} />;
}

function ReportOfTask({ taskId }: { taskId: string }) {
  const [report, setReport] = useState<AfterActionReport>();
  const [recommendations, setRecommendations] = useState<HarnessRecommendation[]>([]);
  const [error, setError] = useState<string>();
  const [loading, setLoading] = useState(true);

  const load = useCallback(async () => {
    setLoading(true);
    setError(undefined);
    const answer = await request(window.api.afterAction.get(taskId));
    // A failure has to drop the old report, since the error line is drawn only when there is none.
    setReport(answer.success ? answer.data : undefined);
    if (!answer.success) setError(answer.error || 'Could not build after-action report');
    // A failed list stays silent and leaves the earlier recommendations in place.
    const advice = await request(window.api.harnessRecs.list(taskId));
    if (advice.success) setRecommendations(advice.data);
    setLoading(false);
  }, [taskId]);
  useEffect(() => void load(), [load]);

  const title = report?.title || 'After-action report';
  return (
    <>
      <BodyHeader>
        <h2 className="label grow truncate" title={title}>
          {title}
        </h2>
        <Button busy={loading} onClick={load}>
          {loading ? 'Refreshing...' : 'Refresh'}
        </Button>
      </BodyHeader>
      {report ? (
        <Report report={report} recommendations={recommendations} />
      ) : (
        <StateLine fill state={error ? 'error' : 'loading'}>
          {error ?? 'Building report...'}
        </StateLine>
      )}
    </>
  );
}
