import type { ComponentProps, ReactNode } from 'react';
import { Banner, Dialog } from '#ui/kit';
import styles from './parts.module.css';

const FLOW_SIZE = { width: 640, style: { height: 680 } };

interface FlowProps extends ComponentProps<typeof Dialog> {
  /** Tabs or steps. They stay in sight while the content scrolls, and so does the error. */
  navigation?: ReactNode;
  error?: string;
}

/** A dialog that keeps its size from tab to tab, so that its buttons stay under the mouse. */
export function Flow({ navigation, error, children, ...dialog }: FlowProps) {
  return (
    <Dialog fill closeLabel="Close" closeOnBackdrop={false} {...FLOW_SIZE} {...dialog}>
      {navigation}
      <div className={styles.content}>{children}</div>
      {error && <Banner tone="error">{error}</Banner>}
    </Dialog>
  );
}

export function Drawer(props: FlowProps) {
  return <Flow placement="right" width={560} style={undefined} {...props} />;
}
