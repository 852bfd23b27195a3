/** The settings over the main window: a dialog, or a part of the page where pages have addresses. */
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import dialog from '#renderer/kit/dialog/dialog.module.css'
import { Dialog, DialogBackdrop, DialogContent } from '#renderer/kit/dialog/dialogParts.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { SettingsApp } from '#renderer/settings/window/SettingsApp.tsx'
import { LateFeedback } from '#renderer/shell/feedback/late.ts'
import { SignOutHost } from '#renderer/shell/signIn/SignOutHost.tsx'
import { ConnectHost } from '#renderer/shell/slots.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { usePaletteOverlay } from '#renderer/shell/stores/palette.ts'
import styles from './modal.module.css'

export function SettingsModal({ onClose }: { onClose(): void }): ReactNode {
  useLocale()
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const titleId = useId()

  /** Takes back the search first. */
  function takeBack() {
    if (query === '') return onClose()
    setQuery('')
    field.current?.focus()
  }

  const content = (
    <>
      <IconButton
        className={styles.close}
        label={translate('action.close')}
        icon={<CloseIcon />}
        data-settings-close=""
        onClick={onClose}
      />
      <SettingsApp query={query} onQueryChange={setQuery} searchRef={field} titleId={titleId} />
      <Requested />
    </>
  )

  if (!HOST_CAN.desktop) {
    const hearKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || isOverlayOpen()) return
      event.preventDefault()
      takeBack()
    }
    return (
      <section aria-labelledby={titleId} className={`water ${styles.page}`} data-web-settings="" onKeyDown={hearKey}>
        {content}
      </section>
    )
  }
  return (
    <Dialog
      open
      dismissible={query === ''}
      onDismissAttempt={({ reason }) => (reason === 'escape-key' ? takeBack() : onClose())}
      onOpenChange={onClose}
    >
      <DialogBackdrop className={dialog.backdrop} />
      <DialogContent
        className={`water ${styles.dialog}`}
        aria-labelledby={titleId}
        initialFocus={field}
        finalFocus="none"
      >
        {content}
      </DialogContent>
    </Dialog>
  )
}

/** What pages of the settings ask for lies over them. */
function Requested() {
  const request = useConnectRequest()
  const wantsFeedback = usePaletteOverlay(({ feedback }) => feedback !== null)
  return (
    <>
      {request && <ConnectHost />}
      {wantsFeedback && <LateFeedback />}
      <SignOutHost />
    </>
  )
}
