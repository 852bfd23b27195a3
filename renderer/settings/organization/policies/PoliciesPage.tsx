/** What the organization's people may do in the cloud, for those who decide it and for those who want to know. */
import type { ReactNode } from 'react'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { saveConnectorPolicy, saveInternetPolicy } from '#renderer/settings/organization/client.ts'
import { type OrgLoad, useOrganization } from '#renderer/settings/organization/context.ts'
import type { ConnectorPolicy, InternetPolicy } from '#renderer/settings/organization/records.ts'
import { limitOf } from '#renderer/settings/organization/usage/usage.ts'
import { useOrgChange } from '#renderer/settings/organization/useOrgChange.ts'
import { formatOrgDate, isConflict, nextResetDate, orgRefusalText } from '#renderer/settings/organization/words.ts'
import { SelectButton } from '#renderer/shell/pieces/OptionMenu.tsx'
import { handsFocusInPage } from '#renderer/shell/pieces/settings/handFocus.ts'
import { settingsKitStyles, SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { ConnectorPicker } from './ConnectorPicker.tsx'
import { isSavableIdList, useSelection } from './selection.ts'
import {
  connectorPolicySummary,
  INTERNET_PRESETS,
  type InternetChoice,
  internetChoiceText,
  internetPhaseChoice,
  usePolicySummary,
} from './summary.ts'

/**
 * May only be rendered within an organization. The loads are made once here and handed to the
 * cards, each with its value, its etag and its `reload`. A card sends the etag along with a
 * change, which ties the change to the version that was on the screen.
 */
export function PoliciesPage(): ReactNode {
  const org = useOrganization()!
  const { connectors, internet, cap } = usePolicySummary()
  const limit = limitOf(cap.value)
  const { displayName } = org.organization
  const mayWrite = org.can('org.policy.write')
  // A policy that came without an etag can be read but not changed, since a save has to name the
  // version it replaces. The cards disable their controls in that case, and the notice below tells
  // those who may write why. A load without a value doesn't count, as nothing is known of it yet.
  const lacksRevision = [connectors, internet].some(({ value, etag }) => value && !etag)
  return (
    <>
      {!mayWrite && <Notice title={translate('org.policy.read_only')} />}
      {mayWrite && lacksRevision && <Notice title={translate('org.policy.not_yet')} />}
      <ConnectorsCard load={connectors} />
      <InternetCard load={internet} />
      {limit !== null && (
        <SettingsSection>
          <SettingRow
            id="org_limit"
            label={translate('org.usage.limit')}
            line={translate('org.usage.limit_line', { limit: formatNumber(limit), date: nextResetDate() })}
          />
        </SettingsSection>
      )}
      {HOST_CAN.thisComputer && (
        <SettingsSection>
          <ThisComputerRow org={displayName} />
        </SettingsSection>
      )}
    </>
  )
}

/**
 * It doesn't ask whether there is a computer to speak of; the page checks `HOST_CAN.thisComputer`
 * before it renders the row.
 */
export const ThisComputerRow = ({ org }: { org: string }): ReactNode => (
  <SettingRow
    id="org_this_computer"
    label={translate(isMac ? 'org.policy.this_mac' : 'org.policy.this_computer')}
    line={translate('org.not_managed', { org })}
  />
)

/**
 * What both cards take: the load of one policy, whichever type that policy has.
 */
interface CardProps<Policy> {
  load: OrgLoad<{ effectivePolicy: Policy; updatedAt?: string | null | undefined }>
}

/**
 * Shows nothing when the platform gave no date of the last change.
 */
const Changed = ({ at }: { at: string | null | undefined }) =>
  at ? (
    <span className={settingsKitStyles.line}>{translate('org.policy.changed', { date: formatOrgDate(at) })}</span>
  ) : null

/** Why a card's last change was refused. Whoever was too late gets the new version. */
function Trouble({ changes, reload }: { changes: ReturnType<typeof useOrgChange>; reload(): Promise<void> }) {
  // `refusal` is that of the card's own `useOrgChange`, so trouble in one card doesn't show in the
  // other.
  const { refusal, forget } = changes
  if (!refusal) return null
  // The refusal is forgotten first, so the notice goes at once and doesn't wait for the new
  // version.
  const onPress = () => {
    forget()
    void reload()
  }
  // Loading again helps only against a conflict. For any other refusal `action` is false and the
  // notice has no button.
  const action = isConflict(refusal) && { label: translate('action.reload'), onPress }
  return (
    <div ref={handsFocusInPage}>
      <Notice tone="error" title={orgRefusalText(refusal)} {...(action && { action })} />
    </div>
  )
}

/**
 * Works with two versions of the list: `stored`, as the platform has it, and `selection`, the
 * unsaved choice from `useSelection`. The switch for approved connectors and the picker change the
 * selection, and `save` sends it; the switch for other servers saves at once.
 */
function ConnectorsCard({ load }: CardProps<ConnectorPolicy>) {
  const { value, etag, reload } = load
  const { organization, can } = useOrganization()!
  const changes = useOrgChange(reload)
  const policy = value?.effectivePolicy
  // Null has two causes: the policy isn't loaded yet, or it allows any connector. Nothing is drawn
  // without `policy`, so in the rows below it means the second.
  const stored = policy?.allowedCatalogIds ?? null
  // The choice is kept by organization id, so one organization's unsaved choice never turns up in
  // another's card.
  const { selection, select } = useSelection(organization.id, etag, stored)
  // Null for those who may write. For others it is the organization's name, which marks the rows
  // as locked and takes the switches and the picker away.
  const locked = can('org.policy.write') ? null : organization.displayName
  // Without an etag there is no version to save against, and while one change is under way a
  // second would be sent against the same version.
  const disabled = etag === null || changes.isBusy
  // A selection keeps the revision at which it was begun. Begun at revision 'a' and seen again
  // after the policy has moved to 'b', it is stale: it stays on the screen, but can't be saved
  // over somebody else's change and has to be cancelled.
  const isStale = selection !== null && selection.revision !== etag
  // The unsaved choice comes before the saved list; with neither, nothing is ticked.
  const ids = selection?.ids ?? stored ?? []
  // The switch is already on once a choice has been begun, though the platform still allows
  // everything until it is saved.
  const isRestricting = stored !== null || selection !== null

  async function save(next: ConnectorPolicy) {
    // The controls are disabled in these cases too, but `restrict` and the second switch also come
    // through here. A null list passes, since that is how a restriction is lifted; an empty one
    // doesn't.
    if (!etag || isStale || !isSavableIdList(next.allowedCatalogIds)) return
    // After a refusal the choice is kept, so nobody has to tick it all again. It is dropped only
    // once the change has gone through, and then the connectors elsewhere are told.
    if (!(await changes.change((place) => saveConnectorPolicy(place, etag, next), 'org.policy.saved'))) return
    select(null)
    notifyConnectorsChanged()
  }
  // Switching on saves nothing, it just opens the picker. With nothing stored it selects [], which
  // differs from the stored null and is therefore kept as a selection; that turns `isRestricting`
  // true.
  function restrict(isOn: boolean) {
    if (isOn) return select(stored ?? [])
    select(null)
    // Only a restriction that had been saved needs lifting on the platform. If the switch was on
    // merely because of an unsaved choice, dropping that choice is enough.
    if (stored !== null && policy) void save({ ...policy, allowedCatalogIds: null })
  }

  const onlyApproved = translate('org.policy.connectors.approved_only')
  const others = translate('org.policy.connectors.other_mcp')
  return (
    <SettingsSection
      title={translate('org.policy.connectors')}
      action={<Changed at={value?.updatedAt} />}
      below={<Trouble {...{ changes, reload }} />}
    >
      {policy && (
        <>
          <SettingRow
            id="org_catalog"
            label={onlyApproved}
            line={connectorPolicySummary(policy)}
            locked={locked}
            control={
              !locked && (
                <Switch
                  aria-label={onlyApproved}
                  checked={isRestricting}
                  disabled={disabled}
                  onCheckedChange={restrict}
                />
              )
            }
            below={
              !locked &&
              isRestricting && (
                <ConnectorPicker
                  ids={ids}
                  state={isStale ? 'stale' : selection && 'dirty'}
                  disabled={disabled}
                  isSaving={changes.isBusy}
                  onSelect={select}
                  onSave={() => void save({ ...policy, allowedCatalogIds: [...ids] })}
                />
              )
            }
          />
          <SettingRow
            id="org_other_connectors"
            label={others}
            line={translate(policy.allowArbitraryMcp ? 'org.policy.allowed' : 'org.policy.not_allowed')}
            locked={locked}
            control={
              !locked && (
                <Switch
                  aria-label={others}
                  checked={policy.allowArbitraryMcp}
                  // It is saved at once, and would make an unsaved choice one of an older version.
                  disabled={disabled || selection !== null}
                  onCheckedChange={(allowArbitraryMcp) => void save({ ...policy, allowArbitraryMcp })}
                />
              )
            }
          />
        </>
      )}
    </SettingsSection>
  )
}

/**
 * These are keys of the policy and also parts of text keys and row ids, so all of them have to
 * change together.
 */
const phases = ['setup', 'agent'] as const

/**
 * Unlike the connectors, there is no unsaved choice here: every control sends the whole policy at
 * once, with one part replaced. Those who can't write see the phases only when the policy is
 * locked, as otherwise each person decides.
 */
function InternetCard({ load }: CardProps<InternetPolicy>) {
  const { value, etag, reload } = load
  const { organization, can } = useOrganization()!
  const changes = useOrgChange(reload)
  const policy = value?.effectivePolicy
  const mayWrite = can('org.policy.write')
  const disabled = etag === null || changes.isBusy
  // The name appears as a lock only for those who can't write, and only when the policy binds
  // them. Writers keep their controls even when it is locked.
  const setBy = mayWrite || !policy?.locked ? null : organization.displayName
  // Does nothing without an etag. Takes a complete policy, so callers spread the current one and
  // replace a part.
  const save = (next: InternetPolicy) =>
    etag && void changes.change((place) => saveInternetPolicy(place, etag, next), 'org.policy.saved')

  const forEverybody = translate('org.policy.internet.lock')
  return (
    <SettingsSection
      title={translate('org.policy.internet')}
      action={<Changed at={value?.updatedAt} />}
      below={
        <>
          <p className={settingsKitStyles.line}>{translate('org.policy.internet.scope')}</p>
          <Trouble {...{ changes, reload }} />
        </>
      }
    >
      {policy && (
        <SettingRow
          id="org_internet"
          label={forEverybody}
          line={translate(policy.locked ? 'org.policy.internet.locked_line' : 'org.policy.internet.unlocked_line')}
          locked={setBy}
          control={
            mayWrite && (
              <Switch
                aria-label={forEverybody}
                checked={policy.locked}
                disabled={disabled}
                onCheckedChange={(locked) => save({ ...policy, locked })}
              />
            )
          }
        />
      )}
      {policy &&
        (mayWrite || policy.locked) &&
        phases.map((phase) => {
          const label = translate(`org.policy.internet.${phase}`)
          // Worked out from the phase's mode, presets and domains; the policy itself stores no
          // such choice.
          const choice = internetPhaseChoice(policy[phase])
          const choices: InternetChoice[] = ['open', 'registries', 'off']
          // 'custom' is offered only when the phase already is custom. There is no preset for it,
          // so nobody could switch to it from here.
          if (choice === 'custom') choices.push(choice)
          // Picking 'custom' again changes nothing. Any other choice replaces the whole phase, so
          // its own domains and presets are lost: 'registries' on a list with three domains leaves
          // the one preset and no domains. The spread makes a new object, so the shared preset
          // isn't handed out itself.
          const choose = (next: string) =>
            next !== 'custom' &&
            save({ ...policy, [phase]: { ...INTERNET_PRESETS[next as keyof typeof INTERNET_PRESETS] } })
          return (
            <SettingRow
              key={phase}
              id={`org_internet_${phase}`}
              label={label}
              line={mayWrite ? undefined : internetChoiceText(choice)}
              locked={setBy}
              control={
                mayWrite && (
                  <SelectButton
                    label={label}
                    value={choice}
                    options={choices.map((value) => ({ value, label: internetChoiceText(value) }))}
                    disabled={disabled}
                    onChange={choose}
                  />
                )
              }
            />
          )
        })}
    </SettingsSection>
  )
}
