/*
 * Asks before deleting an agent profile and carries it out in the current workspace folder. A
 * success closes the dialog and then tells the parent. Any other outcome keeps it open with a
 * warning and, when a folder is known, a button that leads to the profiles' folder.
 */
import { type ReactNode, useState } from 'react'
import { RemovalDialog } from '#renderer/customize/shared/RemovalDialog.tsx'
import { revealOrCopyPath } from '#renderer/customize/shared/revealOrCopyPath.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { deleteAgentProfileDocument } from '#renderer/foundation/profiles/client.ts'
import type { AgentProfile } from '#renderer/foundation/profiles/profiles.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'

interface DeleteProfileDialogProps {
  profile: AgentProfile
  onClose(): void
  onDeleted(): void
}

export function DeleteProfileDialog({ profile, onClose, onDeleted }: DeleteProfileDialogProps): ReactNode {
  const api = useHost(({ api }) => api)
  // Null when no workspace is open. The button for the folder is left out then, as there is no
  // path to build.
  const folder = useHost(({ state }) => state.workspace)
  const toasts = useToastManager()
  const isHere = useIsHere()
  const [isBusy, setBusy] = useState(false)
  // Holds the two outcomes other than "deleted" just as the client returns them; each has its own
  // text below.
  const [problem, setProblem] = useState<'unavailable' | 'failed' | null>(null)

  async function remove() {
    setBusy(true)
    // Clears the warning of an earlier attempt, so that it isn't read as the answer to this one.
    setProblem(null)
    const outcome = await deleteAgentProfileDocument(api, folder, profile.id)
    // If the dialog has gone during the request, neither its state nor the parent's callbacks are
    // touched.
    if (!isHere()) return
    setBusy(false)
    if (outcome !== 'deleted') return setProblem(outcome)
    onClose()
    onDeleted()
  }

  return (
    <RemovalDialog
      title={translate('customize.profiles.delete_title', { name: profile.name })}
      line={translate('customize.profiles.delete_line')}
      label={translate('customize.profiles.delete')}
      busy={isBusy}
      onClose={onClose}
      onRemove={() => void remove()}
    >
      {problem && (
        <Notice tone="warning">
          {translate(problem === 'failed' ? 'actions.not_done' : 'customize.profiles.delete_unavailable')}
        </Notice>
      )}
      {problem && folder !== null && (
        <Button
          variant="ghost"
          onClick={() => void revealOrCopyPath(api, `${folder}/.ridavuz/agents`, toasts)}
          data-profile-open-folder=""
        >
          {translate('skills.open_folder')}
        </Button>
      )}
    </RemovalDialog>
  )
}
