/*
 * Lists the stored approval decisions by scope and lets the user delete one or clear a whole
 * scope. The policies are loaded once for the page and split among the sections, so the sections
 * hold no copy of their own. Deleting and clearing both go to the back end and then call the
 * page's reload, which is how rows disappear and counts change.
 */
import type { PermissionPolicy, PolicyScope } from '#bridge';
import { Badge, Banner, Button, SettingsSection, StateLine } from '#ui/kit';
import { requestOrToast } from '#ui/state';
import { LoadFailure, SettingsPage, useAction, useLoaded } from '../controls';
import { formatAge, formatScopeMeta, formatSubject } from './policy-text';

/**
 * The array order is the order of the sections on the page. The scope is matched against each
 * policy and is also what a clear request sends.
 */
const SCOPES: { scope: PolicyScope; label: string; description: string }[] = [
  {
    scope: 'conversation',
    label: 'Conversation',
    description: 'Sticky for a single chat thread. Cleared when you delete the thread.',
  },
  {
    scope: 'workspace',
    label: 'Workspace',
    description: 'Sticky for one folder. Cleared when you remove the policy here.',
  },
  { scope: 'global', label: 'Global', description: 'Sticky across every folder. The broadest scope.' },
];

const loadPolicies = () => requestOrToast(window.api.permissions.listPolicies(), 'Failed to load policies');

export function PermissionsSettings() {
  // The whole result is kept as well as its parts, because LoadFailure takes it as one object.
  const loaded = useLoaded(loadPolicies);
  const { data, loading, reload } = loaded;
  return (
    <SettingsPage
      title="Tool permissions"
      description={`Approval decisions you've made stick to this list. Pick "Just this once" in the approval dialog to avoid persisting; pick "This conversation", "This workspace", or "Always" to add a row here.`}
    >
      {data?.memoryFallback && (
        <Banner tone="warning">
          <strong>Persistence unavailable.</strong> Policies are being held in memory only and will reset on the next
          app launch. Check the main process log for the underlying error.
        </Banner>
      )}
      {loading && <StateLine state="loading">Loading policies…</StateLine>}
      <LoadFailure of={loaded} />
      {data &&
        SCOPES.map((section) => (
          <ScopeSection
            key={section.scope}
            {...section}
            policies={data.policies.filter(({ scope }) => scope === section.scope).sort(newestFirst)}
            reload={reload}
          />
        ))}
      <p className="hint">
        A Deny beats every Allow, whatever its scope. Risk policies (Network, Destructive, Secret) match every tool that
        carries the same risk, so one row can silence prompts across several tools.
      </p>
    </SettingsPage>
  );
}

/**
 * Sorts by descending time of change: for 100 and 300 the result is 200, a positive number, so the
 * later one moves ahead. The in-place sort is harmless to the loaded data because it works on the
 * new array that filter returned.
 */
function newestFirst(a: PermissionPolicy, b: PermissionPolicy): number {
  return b.updatedAt - a.updatedAt;
}

/**
 * Built from the entries of SCOPES, so a field added there reaches the section through the spread
 * without a second declaration.
 */
type ScopeSectionProps = (typeof SCOPES)[number] & { policies: PermissionPolicy[]; reload(): Promise<void> };

function ScopeSection({ scope, label, description, policies, reload }: ScopeSectionProps) {
  const action = useAction();
  // The count decides several things at once: the title, the bare layout, whether "Clear all" is
  // enabled, and whether the line for an empty scope appears.
  const count = policies.length;

  // The noun follows the count, so 1 gives "Remove all 1 workspace policy?" and 3 gives "Remove
  // all 3 global policies?".
  const clear = () =>
    action.send('clear', {
      confirm: `Remove all ${count} ${scope} ${count === 1 ? 'policy' : 'policies'}? You'll be prompted again the next time the model uses these tools.`,
      // The request names the scope, not the ids of the rows on display.
      request: () => window.api.permissions.clearScope(scope),
      failure: 'Failed to clear scope',
      after: reload,
    });

  return (
    <SettingsSection
      bare={count === 0}
      title={`${label} (${count})`}
      description={description}
      actions={
        <Button
          size="sm"
          variant="secondary"
          aria-label={`Clear all, ${label}`}
          {...action.button('clear', count > 0)}
          onClick={clear}
        >
          {action.isBusy('clear') ? 'Clearing…' : 'Clear all'}
        </Button>
      }
    >
      {count === 0 && <StateLine>No {scope} policies.</StateLine>}
      {policies.map((policy) => (
        <PolicyRow key={policy.id} policy={policy} reload={reload} />
      ))}
    </SettingsSection>
  );
}

function PolicyRow({ policy, reload }: { policy: PermissionPolicy; reload(): Promise<void> }) {
  const action = useAction();
  // Serves as the visible text, as the tooltip that shows it in full when it is truncated, and as
  // part of the button's accessible name.
  const subject = formatSubject(policy);
  // A global policy has no place, so its caption is left out and the button's name ends in the
  // scope instead, as in "Delete, Tool: one, global". The ending tells rows apart when the same
  // subject appears in several scopes.
  const place = formatScopeMeta(policy);

  // No confirmation here, unlike clearing a scope: this removes a single row.
  const remove = () =>
    action.send('delete', {
      request: () => window.api.permissions.deletePolicy(policy.id),
      failure: 'Failed to delete policy',
      after: reload,
    });

  return (
    <div className="inline" data-row>
      <div className="stack grow" data-gap="4">
        <div className="inline">
          {policy.decision === 'allow' ? <Badge tone="success">Allow</Badge> : <Badge tone="error">Deny</Badge>}
          <span className="mono truncate" title={subject}>
            {subject}
          </span>
        </div>
        {place && <span className="caption break">{place}</span>}
        <span className="caption">Updated {formatAge(policy.updatedAt)}</span>
      </div>
      <Button
        size="sm"
        variant="secondary"
        aria-label={`Delete, ${subject}, ${place ?? policy.scope}`}
        busy={action.anyBusy}
        onClick={remove}
      >
        {action.anyBusy ? 'Removing…' : 'Delete'}
      </Button>
    </div>
  );
}
