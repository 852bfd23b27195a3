/*
 * Draws the bar above a conversation, with its place, its title and the actions that suit it.
 * Whether the conversation is shared decides most of it: a shared one is named by its project,
 * environment and branch and shows people, while one of this computer is named by its folder and
 * offers mode, branch, folder and call controls. The listed record supplies the folder and the
 * cloud details, and the resulting workspace goes on to the title menu, the branch pill and the
 * folder picker.
 */
import type { ReactNode } from 'react'
import { ModeLabel } from '#renderer/composer/modes/ModeMenu.tsx'
import { type Facts, useConversationFacts } from '#renderer/composer/view/facts.ts'
import { BranchPill, ConversationPeople, GroupPeopleActions, useComputerPlace } from '#renderer/composer/view/slots.ts'
import { useLayoutAllows } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { VoiceIcon } from '#renderer/kit/icons/icons.ts'
import { OpenInPicker } from '#renderer/shell/files/OpenInPicker.tsx'
import { CallSlot } from '#renderer/shell/slots.ts'
import { openVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'
import { PublishHeaderButton } from '#renderer/transcript/publish/PublishButtons.tsx'
import { ConversationTitleMenu } from './ConversationTitleMenu.tsx'
import { HeaderBar } from './HeaderBar.tsx'
import { joinPairs, useFolderLabel } from './placeLabel.ts'

interface ConversationHeaderProps {
  facts: Facts
  title: string
  /** Where a conversation of this computer works, unless it says so itself; null for a shared one. */
  workspace: string | null
  /** What waits for the person. */
  needs: ReactNode
}

export function ConversationHeader({ facts, title, workspace: shown, needs }: ConversationHeaderProps): ReactNode {
  useLocale()
  const { id, threadId, shared, running, canSend } = facts
  // There may be no record for this id, so what is read from it below has a fallback or may be
  // undefined.
  const listed = useConversationFacts(
    ({ meta: { preset, project, computerId }, state, view }) => ({
      ...{ preset, project, computerId },
      environment: state.environmentName,
      folder: state.workspace,
      branch: view.overview.sections.git?.branch,
    }),
    id,
  )
  const computer = useComputerPlace(listed?.computerId ?? null)
  // The window doesn't follow the Vuzez's own conversation into its folder.
  const workspace = shared ? null : listed?.folder || shown
  // Hooks have to run in every render, so this is also called for a shared conversation, whose
  // result is then not used.
  const folder = useFolderLabel(workspace)
  const showsBranch = useLayoutAllows('branch')
  // The call button needs both a host that knows live voice settings and something that fills the
  // call slot.
  const canCall = useHost(({ api }) => 'liveVoiceSettings' in api) && isFilled(CallSlot)

  // What the computer reports goes before what the record says. Empty and repeated parts drop out
  // when joined: project app, environment app and branch main give just app and main. If all are
  // empty, the general name for a cloud computer is used.
  const cloud = [listed?.project, computer?.environment ?? listed?.environment, computer?.branch ?? listed?.branch]
  const project = shared ? joinPairs(cloud) || translate('environments.kind.cloud_computer') : folder
  return (
    <HeaderBar
      title={
        <>
          <ConversationTitleMenu facts={facts} title={title} project={project} workspace={workspace} />
          {!shared && <ModeLabel preset={listed?.preset} />}
        </>
      }
    >
      {needs}
      <PublishHeaderButton running={running} />
      {!shared && showsBranch && <BranchPill threadId={threadId} activeId={id} workspace={workspace} />}
      {!shared && <OpenInPicker folder={workspace} />}
      {shared && <ConversationPeople canSend={canSend} />}
      {shared && <GroupPeopleActions />}
      {!shared && canCall && (
        <IconButton
          label={translate('vuzez.voice.start')}
          icon={<VoiceIcon />}
          data-conversation-voice=""
          onClick={openVoiceLauncher}
        />
      )}
    </HeaderBar>
  )
}
