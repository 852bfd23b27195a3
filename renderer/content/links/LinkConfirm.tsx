/*
 * Asks before an address is opened, with the whole address as the title of a popover. The caller
 * owns the open state: Cancel only reports the closing through onOpenChange, and the other button
 * reports it and then calls the opener. Where useLinkOpener gives no opener, Cancel is the only
 * button.
 */
import type { ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { isTypingTarget } from '#renderer/kit/overlay/shortcuts.ts'
import { PopoverContentPart, PopoverRoot, PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import styles from './links.module.css'
import { useLinkOpener } from './useOpeners.ts'

export interface LinkConfirmProps {
  href: string
  open: boolean
  onOpenChange(open: boolean): void
  /**
   * Null until the link is mounted. The popover then gets undefined, as if no anchor were named.
   */
  anchor: HTMLElement | null
  /** Nobody has pressed anything for it: whoever writes goes on writing. */
  unasked?: boolean
}

/** Shows the whole of an address that somebody else wrote, before it is opened. */
export function LinkConfirm({ href, open, onOpenChange, anchor, unasked = false }: LinkConfirmProps): ReactNode {
  useLocale()
  const openLink = useLinkOpener(href)
  // Never inside the paragraph that holds the link.
  const container = usePortalContainer() ?? document.body

  function confirm() {
    onOpenChange(false)
    openLink?.()
  }
  // Focus is kept out of the popover only if it came unasked and the focused element takes typing.
  // An unasked one still gets 'auto' when nobody is typing.
  return (
    <PopoverRoot open={open} onOpenChange={onOpenChange} container={container}>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, styles.confirm)}
        anchor={anchor ?? undefined}
        sideOffset={8}
        initialFocus={unasked && isTypingTarget(document.activeElement) ? 'none' : 'auto'}
        data-link-confirm=""
      >
        <PopoverTitle className={styles.address}>{href}</PopoverTitle>
        <div className={styles.actions}>
          <Button variant="ghost" onClick={() => onOpenChange(false)}>
            {translate('action.cancel')}
          </Button>
          {openLink && (
            <Button variant="primary" onClick={confirm}>
              {translate('action.open_browser')}
            </Button>
          )}
        </div>
      </PopoverContentPart>
    </PopoverRoot>
  )
}
