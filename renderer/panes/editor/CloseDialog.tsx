/*
 * Shows a dialog for as long as the tabs name a path that is closing, and offers to cancel,
 * discard or save. The answers go back to the tabs, and the dialog leaves once closing is null
 * again. While a save runs, it can't be dismissed and its buttons are held back.
 */
import { type ReactNode, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { fileBaseName } from '#renderer/foundation/thread/tools.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import type { Tabs } from './useTabs.ts'

interface CloseDialogProps {
  tabs: Tabs
  canSave: boolean
}

/** Asks before unsaved text goes. */
export function CloseDialog({ tabs, canSave }: CloseDialogProps): ReactNode {
  const { closing } = tabs
  const [isSaving, setSaving] = useState(false)
  const cancel = useRef<HTMLButtonElement>(null)
  // Its words stay until it has left.
  const last = useRef(closing)
  // Once closing turns null the dialog is still drawn while it leaves, and without this its title
  // would lose the file's name.
  if (closing !== null) last.current = closing
  const name = fileBaseName(last.current ?? '')

  async function save(path: string) {
    // Also makes onOpenChange ignore a dismissal, so that the tabs aren't told to keep the file in
    // the middle of its save.
    setSaving(true)
    await tabs.save(path)
    setSaving(false)
  }
  return (
    <ModalDialog
      open={closing !== null}
      onOpenChange={(open) => !open && !isSaving && tabs.keep()}
      title={translate('editor.unsaved_close_title', { name })}
      description={translate('editor.unsaved_close_body', { name })}
      closeLabel={translate('action.cancel')}
      initialFocus={cancel}
      actions={
        <>
          <Button ref={cancel} variant="ghost" disabled={isSaving} onClick={tabs.keep}>
            {translate('action.cancel')}
          </Button>
          <Button variant="danger" disabled={isSaving} onClick={() => closing !== null && void tabs.discard(closing)}>
            {translate('review.git.discard_btn')}
          </Button>
          {canSave && (
            <Button variant="primary" loading={isSaving} onClick={() => closing !== null && void save(closing)}>
              {translate('editor.save')}
            </Button>
          )}
        </>
      }
    />
  )
}
