/*
 * Lays out the Customize page: a toolbar, one column each for skills, connectors and plugins, and
 * cards that start a guided flow. A single local state names the open flow, so at most one of the
 * flows rendered here is shown at a time; the link, the cards and the import button of the skills
 * column set it, and closing a flow clears it. The highlighted column is decided by the UI store
 * instead.
 */
import { ChevronLeft, X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Button, ChoiceCard, IconButton, Link, Modal, Panel, Toolbar } from '#ui/kit';
import { type CustomizeColumn, useUiStore } from '#ui/state';
import { AddConnectorFlow } from '../connectors/add-connector-flow';
import { ConnectorsColumn } from '../connectors/connectors-column';
import { InstallPluginFlow } from '../plugins/install-plugin-flow';
import { PluginsColumn } from '../plugins/plugins-column';
import { NewSkillWizard } from '../skills/new-skill-wizard';
import { SkillsColumn } from '../skills/skills-column';
import styles from './customize-view.module.css';
import { ConnectAppsIcon, PlugInsIcon, SkillsTeacherIcon } from './icons';

/**
 * Typed as a Record over CustomizeColumn, so a new column id does not compile until it has a text
 * here. The label is both the heading and the accessible name of the section, by which the tests
 * find the column.
 */
const COLUMNS: Record<CustomizeColumn, { label: string; description: string }> = {
  skills: { label: 'Skills', description: 'Your authored Markdown skills' },
  connectors: { label: 'Connectors', description: 'MCP servers Oskavel can call' },
  plugins: { label: 'Plugins', description: 'Bundled skill + connector packs' },
};

/** It is no dialog: the application's shortcuts go on working. */
const PAGE = { role: 'region', 'aria-modal': undefined };

export function CustomizeView() {
  // Taken from the store without subscribing: only the action is needed, and changes in the store
  // do not have to draw the page again.
  const { closeCustomize } = useUiStore.getState();
  // Undefined means that no flow is open. 'plugin' and 'import' lead to the same InstallPluginFlow
  // and differ in the tab it starts on. A flow is mounted only while it is named here, so its own
  // component state is lost on closing; whatever must survive has to be kept elsewhere.
  const [flow, setFlow] = useState<'skill' | 'connector' | 'plugin' | 'import'>();
  const closeFlow = () => setFlow(undefined);

  return (
    <Modal {...PAGE} layer="customize" placement="fill" aria-label="Customize" onClose={closeCustomize}>
      <Toolbar ruled>
        <Button icon={ChevronLeft} aria-label="Back to chat from Customize" onClick={closeCustomize}>
          Customize
        </Button>
        <IconButton icon={X} label="Close" className="push" onClick={closeCustomize} />
      </Toolbar>
      <div className={styles.page}>
        <header className="stack" data-gap="4">
          <h1 className={styles.title}>Customize Oskavel</h1>
          <p className={styles.lead}>Skills, connectors, and plugins shape how Oskavel works with you.</p>
          <p className="hint">
            New here? Try <Link onClick={() => setFlow('skill')}>Create new skills</Link> to scaffold your first skill
            in three steps, or browse the bundled plugins below.
          </p>
        </header>
        <div className={styles.columns}>
          <Column id="skills">
            <SkillsColumn onImport={() => setFlow('import')} />
          </Column>
          <Column id="connectors">
            <ConnectorsColumn />
          </Column>
          <Column id="plugins">
            <PluginsColumn />
          </Column>
        </div>
        <footer className={styles.cards}>
          <CtaCard
            title="Connect your apps"
            description="Add an MCP server to extend tool reach."
            icon={<ConnectAppsIcon />}
            onClick={() => setFlow('connector')}
          />
          <CtaCard
            title="Create new skills"
            description="Scaffold a Markdown skill in a guided flow."
            icon={<SkillsTeacherIcon />}
            onClick={() => setFlow('skill')}
          />
          <CtaCard
            title="Browse plugins"
            description="Discover and install bundled plugin packs."
            icon={<PlugInsIcon />}
            onClick={() => setFlow('plugin')}
          />
        </footer>
      </div>
      {flow === 'skill' && <NewSkillWizard onClose={closeFlow} />}
      {flow === 'connector' && <AddConnectorFlow onClose={closeFlow} />}
      {flow === 'plugin' && <InstallPluginFlow onClose={closeFlow} />}
      {flow === 'import' && <InstallPluginFlow initialTab="cc-import" onClose={closeFlow} />}
    </Modal>
  );
}

function Column({ id, children }: { id: CustomizeColumn; children: ReactNode }) {
  const { label, description } = COLUMNS[id];
  // Skills is the fallback: with no initial column set it is the one highlighted, while 'plugins'
  // highlights Plugins alone. The comparison happens inside the selector, so each column watches
  // only its own yes or no.
  const highlighted = useUiStore((ui) => (ui.customizeInitialColumn ?? 'skills') === id);
  return (
    <Panel as="section" aria-label={label} highlighted={highlighted}>
      <header className={styles.columnHeader}>
        <h2>{label}</h2>
        <p className="hint">{description}</p>
      </header>
      {children}
    </Panel>
  );
}

interface CtaCardProps {
  title: string;
  description: string;
  icon: ReactNode;
  onClick(): void;
}

/**
 * The icon goes in as the card's content, while title and description are handed over as text for
 * ChoiceCard to present.
 */
function CtaCard({ title, description, icon, onClick }: CtaCardProps) {
  return (
    <ChoiceCard label={title} description={description} className={styles.card} onSelect={onClick}>
      {icon}
    </ChoiceCard>
  );
}
