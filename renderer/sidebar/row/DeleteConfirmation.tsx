/*
 * Asks in a popover beside the row whether a conversation shall be deleted. It is mounted closed
 * and opened by an effect, so that the focus moves to the cancel button. Cancelling and any other
 * way of closing both end in `close`, and only the danger button goes on to delete. The state here
 * never returns to closed: the question disappears when the row stops drawing it.
 */
import { type RefObject, useEffect, useRef, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PopoverContent, PopoverDescription, PopoverRoot, PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { useSessionActions } from '#renderer/sidebar/actions/useSessionActions.ts'
import { refocusRow } from '#renderer/sidebar/list/useRowFocus.ts'
import { sessionListStyles as styles } from '#renderer/sidebar/styles.ts'

interface DeleteConfirmationProps {
  id: string
  title: string
  anchor: RefObject<HTMLElement | null>
}

export function DeleteConfirmation({ id, title, anchor }: DeleteConfirmationProps) {
  const { askDelete, deleteSession } = useSessionActions()
  const cancel = useRef<HTMLButtonElement>(null)
  // A popover that is open from its first moment leaves the focus where it is.
  const [isOpen, setOpen] = useState(false)
  useEffect(() => setOpen(true), [])

  // Withdraws the question and asks the focus back for the row by hand, because the popover is
  // told to leave the final focus alone.
  function close() {
    askDelete(null)
    refocusRow(id)
  }

  // Closes first, so that the question is withdrawn and the focus asked back before the deletion
  // begins.
  function confirm() {
    close()
    deleteSession(id)
  }

  return (
    <PopoverRoot open={isOpen} onOpenChange={(open) => open || close()}>
      <PopoverContent
        className={joinClasses(classes.overlay, classes.anchored, styles.confirmation)}
        anchor={anchor}
        side="right"
        align="start"
        sideOffset={8}
        collisionPadding={12}
        initialFocus={cancel}
        finalFocus="none"
      >
        <PopoverTitle>{translate('sessions.delete_title', { title })}</PopoverTitle>
        <PopoverDescription>{translate('sessions.delete_body')}</PopoverDescription>
        <div>
          <Button ref={cancel} variant="ghost" onClick={close}>
            {translate('action.cancel')}
          </Button>
          <Button variant="danger" onClick={confirm}>
            {translate('sessions.delete_confirm')}
          </Button>
        </div>
      </PopoverContent>
    </PopoverRoot>
  )
}
