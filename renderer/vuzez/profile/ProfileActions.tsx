/*
 * Shows the buttons and the model label under the name in the profile. The two buttons are only
 * for the Vuzez itself, which is the case when `member` is null, while the label is shown for a
 * specialist too. Opening the chat first tells the panel through `onLeave`, so that it can get out
 * of the way.
 */
import type { ReactNode } from 'react'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { VoiceIcon } from '#renderer/kit/icons/icons.ts'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { CallSlot } from '#renderer/shell/slots.ts'
import { openVoiceLauncher } from '#renderer/shell/stores/voiceLauncher.ts'
import styles from './profile.module.css'

interface ProfileActionsProps {
  member: VuzezIdentity | null
  brain: string | null
  /** What opens now may lie under the profile. */
  onLeave(): void
}

/** Ways to speak with it, and what it thinks with. A specialist is spoken with already. */
export function ProfileActions({ member, brain, onLeave }: ProfileActionsProps): ReactNode {
  const openHome = useApp(({ openHome }) => openHome)
  // Without the null check, no active conversation and no known home would compare as equal and
  // hide the chat button.
  const isAtHome = useApp(({ activeId, homeId }) => homeId !== null && activeId === homeId)
  // Calling needs both a host that offers voice settings and something that fills the call slot.
  const canCall = useHost(({ api }) => 'liveVoiceSettings' in api) && isFilled(CallSlot)

  function openChat() {
    onLeave()
    openHome()
  }
  return (
    <div className={styles.actions}>
      {!member && !isAtHome && (
        <Button onClick={openChat} data-profile-open-chat="">
          {translate('vuzez.open_chat')}
        </Button>
      )}
      {!member && canCall && (
        <Button icon={<VoiceIcon size={14} />} onClick={openVoiceLauncher} data-vuzez-voice-open="">
          {translate('vuzez.voice.title')}
        </Button>
      )}
      {brain && (
        <Chip tone="muted" data-profile-brain="">
          {brain}
        </Chip>
      )}
    </div>
  )
}
