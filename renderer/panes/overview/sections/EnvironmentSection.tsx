/*
 * Shows where a conversation works: in a folder, or in an environment of the cloud. The two
 * sections share the id "environment", under which `OverviewSection` remembers whether the person
 * has folded it. Each opens when the move sheet is wanted for its conversation, and each hides
 * when it has no place to name. The folder stands above its placement row, while the cloud's label
 * is handed to that row as its content.
 */
import type { ReactNode } from 'react'
import { hasEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { useKnownPlacement } from '#renderer/foundation/cloud/placement.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { shortPath } from '#renderer/foundation/state/list/folders.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { useThreadFolder } from '#renderer/foundation/state/useThreadFolder.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { CloudIcon, FolderIcon } from '#renderer/kit/icons/icons.ts'
import { useMoveSheet } from '#renderer/panes/placement/moveSheet.ts'
import { PlacementRow } from '#renderer/panes/placement/PlacementRow.tsx'
import { useCloudEnvironments, useComputers } from '#renderer/sidebar/slots.ts'
import { OverviewSection } from './OverviewSection.tsx'
import styles from './sections.module.css'

/**
 * Both kinds of slash separate, and dropping the empty pieces copes with one at the end:
 * "/work/app/" gives "app". A path of nothing but slashes has no pieces left, so "/" is returned
 * as it is.
 */
const folderName = (path: string) => path.split(/[\\/]/).filter(Boolean).at(-1) ?? path

/** The folder that the conversation works in, or that of the window. */
export function EnvironmentSection({ threadId = null }: { threadId?: string | null }): ReactNode {
  const folder = useThreadFolder(threadId)
  // It is a boolean either way, so the section can be folded. It decides only until the person
  // folds or opens the section, since the remembered choice goes first.
  const hasComeBack = useKnownPlacement(threadId)?.state === 'home'
  // A folded section doesn't render its body, so the placement row isn't there at all. Passing
  // this as `sought` unfolds the section and brings the row back.
  const isSought = useMoveSheet(threadId) !== null
  if (!folder) return null
  const name = folderName(folder)
  return (
    <OverviewSection
      id="environment"
      title={translate('overview.environment')}
      // Whoever has just brought it back wants to know where it is now.
      startsOpen={hasComeBack}
      sought={isSought}
      asideFolded={<bdi className="cut">{name}</bdi>}
    >
      <div title={folder} className={styles.row}>
        <FolderIcon size={16} />
        <span className={styles.two}>
          <bdi className="cut">{name}</bdi>
          <small className="cut">
            <bdi>{shortPath(folder)}</bdi>
          </small>
        </span>
      </div>
      {HOST_CAN.platform && threadId !== null && <PlacementRow threadId={threadId} shared={false} />}
      {hasEnvironmentsSheet() && (
        <Button variant="ghost" className={styles.more} onClick={() => openEnvironmentsSheet()}>
          {translate('overview.open_environments')}
        </Button>
      )}
    </OverviewSection>
  )
}

/** Where a conversation of the cloud works. */
export function CloudEnvironmentSection(): ReactNode {
  const label = useEnvironmentLabel()
  const id = useConversationPart(({ id }) => id)
  // The row below compares this with `!== false`, so only a definite false makes the conversation
  // count as unshared.
  const isShared = useConversationPart(({ meta }) => Boolean(meta.membershipRevision))
  const isSought = useMoveSheet(id) !== null
  if (!label) return null
  return (
    <OverviewSection
      id="environment"
      title={translate('overview.environment')}
      startsOpen
      sought={isSought}
      asideFolded={<bdi className="cut">{label}</bdi>}
    >
      <PlacementRow threadId={id} shared={isShared !== false}>
        <div className={styles.row}>
          <CloudIcon size={16} />
          <bdi className="cut">{label}</bdi>
        </div>
      </PlacementRow>
    </OverviewSection>
  )
}

/** How its computer is doing is known to whoever it belongs to. */
function useEnvironmentLabel(): string | null {
  // The name in the view wins over the one in the state.
  const named = useConversationPart(({ view, state }) => {
    return view.overview.sections.environment?.name ?? state.environmentName
  })
  const id = useConversationPart(({ meta }) => meta.computerId)
  const { computers, offline } = useComputers()
  const environments = useCloudEnvironments()
  const computer = computers.find((one) => one.id === id)
  // Without a matching computer there is no state to tell, so the name stands alone, or null,
  // which hides the section.
  if (!computer) return named
  const environment = environments.find((one) => one.id === computer.environmentId)
  const b = offline ? translate('state.reconnecting') : computer.stateWord
  // The first name that is there is used: the environment's, then the conversation's, then the
  // computer's own. While offline, the reconnecting text takes the place of the computer's state
  // word, but the name stays.
  return translate('common.pair', { a: environment?.name ?? named ?? computer.name, b })
}
