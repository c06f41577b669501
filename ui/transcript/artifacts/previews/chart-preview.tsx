/*
 * Draws the laid out marks of a chart as paths in a view box of fixed size, so the layout need not
 * know how large the card is.
 */
import { CHART, layOutChart, parseChartVisualization } from './chart';
import styles from './previews.module.css';

export function ChartPreview({ content }: { content: string }) {
  // Throws while rendering when the content is no valid chart, so an error boundary must stand
  // above.
  const chart = parseChartVisualization(content);
  const { marks, baseline } = layOutChart(chart);
  return (
    <svg
      role="img"
      aria-label={`${chart.type} chart`}
      className={styles.chart}
      data-type={chart.type}
      viewBox={`0 0 ${CHART.width} ${CHART.height}`}
    >
      {baseline !== undefined && <line x1={CHART.margin} x2={CHART.width - CHART.margin} y1={baseline} y2={baseline} />}
      {marks.map(({ path, colour, tooltip }, index) => (
        <path key={index} d={path} style={{ color: colour }}>
          <title>{tooltip}</title>
        </path>
      ))}
    </svg>
  );
}
