/** What one seldom does with a Vuzez. */
import { type ReactNode, useContext, useState } from 'react'
import { hasEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { look } from '#renderer/foundation/failure/ask.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { navigateTo } from '#renderer/foundation/routes/navigation.ts'
import { hasPlace, isFilled } from '#renderer/foundation/slots.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import {
  ArtifactsIcon,
  DownloadIcon,
  EnvironmentsIcon,
  FolderIcon,
  LinkIcon,
  RefreshIcon,
} from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { RecycleHomeDialog } from '#renderer/vuzez/crew/RecycleHomeDialog.tsx'
import { ImportSpecialist } from '#renderer/vuzez/templates/ImportSpecialist.tsx'
import { ShareSpecialist } from '#renderer/vuzez/templates/ShareSpecialist.tsx'
import styles from './profile.module.css'

interface ProfileFootProps {
  /**
   * Null stands for the Vuzez itself, which gets the buttons for environments, artifacts and its
   * folder on top of the three that everyone has.
   */
  member: VuzezIdentity | null
  name: string
  brain: string | null
  onLeave(): void
}

/**
 * The buttons either leave the profile for another view, ask the host for something, or open a
 * dialog in the footer. The first kind calls `onLeave`; the dialogs don't, because they are
 * rendered here and would go away together with the profile.
 */
export function ProfileFoot({ member, name, brain, onLeave }: ProfileFootProps): ReactNode {
  const host = useContext(HostContext)!
  const toasts = useToastManager()
  // One value says which dialog is open, so two can't be open at once. Sharing needs more than a
  // word, since the dialog has to know whom it shares.
  const [over, setOver] = useState<'recycle' | 'import' | { share: VuzezIdentity } | null>(null)
  const close = () => setOver(null)

  // A specialist is already an identity and is shared as it is. The Vuzez has none, so one is put
  // together from its name, its model and its soul, and the dialog opens only after the soul has
  // been asked for.
  async function share() {
    if (member) return setOver({ share: member })
    const soul = await look(host.getState().api, 'GET /v1/vuzez/soul')
    // A soul that couldn't be read and one of nothing but spaces both end as undefined, and the
    // dialog opens without instructions.
    const instructions = soul?.text.trim() || undefined
    setOver({ share: { id: 'default', name, purpose: '', color: 'scout', instructions, model: brain } })
  }
  async function showFolder() {
    // A call that fails is treated like one that answers false, so both end in the same toast and
    // no rejection is left unhandled.
    const isShown = await host
      .getState()
      .api.revealVuzezFolder()
      .catch(() => false)
    if (!isShown) toasts.add({ title: translateLive('actions.not_done') })
  }
  // `as const` keeps the variant a literal type; as a plain string it might not fit what Button
  // accepts when spread.
  const lead = { variant: 'ghost' } as const
  return (
    <footer className={styles.foot}>
      {!member && hasEnvironmentsSheet() && (
        <Button
          {...lead}
          icon={<EnvironmentsIcon />}
          data-vuzez-environments=""
          onClick={() => {
            // The profile is closed before the other sheet opens. In a narrow window it would
            // otherwise lie over it.
            onLeave()
            openEnvironmentsSheet()
          }}
        >
          {translate('environments.title')}
        </Button>
      )}
      {!member && isFilled(hasPlace) && hasPlace('artifacts') && (
        <Button
          {...lead}
          icon={<ArtifactsIcon />}
          data-vuzez-artifacts=""
          onClick={() => {
            // Closing comes first here too, so the place isn't opened behind the profile.
            onLeave()
            navigateTo({ kind: 'place', place: { kind: 'artifacts' } })
          }}
        >
          {translate('artifacts.title')}
        </Button>
      )}
      {!member && HOST_CAN.folders && (
        <Button {...lead} icon={<FolderIcon />} onClick={() => void showFolder()} data-profile-folder="">
          {translate('your_vuzez.action.folder')}
        </Button>
      )}
      <Button {...lead} icon={<RefreshIcon />} onClick={() => setOver('recycle')} data-profile-recycle="">
        {translate('vuzez.recycle_session')}
      </Button>
      <Button {...lead} icon={<LinkIcon />} onClick={() => void share()} data-profile-template-share="">
        {translate('vuzez.template.share')}
      </Button>
      <Button {...lead} icon={<DownloadIcon />} onClick={() => setOver('import')} data-profile-template-import="">
        {translate('vuzez.template.import')}
      </Button>
      {over === 'recycle' && <RecycleHomeDialog {...{ member, name }} onClose={close} />}
      {over === 'import' && <ImportSpecialist link="" onClose={close} />}
      {over && typeof over === 'object' && <ShareSpecialist one={over.share} onClose={close} />}
    </footer>
  )
}
