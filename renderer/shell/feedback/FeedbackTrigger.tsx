/*
 * Draws a rail button that asks the palette store for the feedback dialog instead of holding the
 * dialog itself. It asks with the category "idea", so diagnostics start out unticked there.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChatIcon } from '#renderer/kit/icons/icons.ts'
import { openFeedback } from '#renderer/shell/stores/palette.ts'

/** A row of a rail, in the rail's own look. */
export const FeedbackTrigger = ({ className }: { className?: string }): ReactNode => {
  const name = translate('settings.feedback.trigger')
  return (
    <button
      type="button"
      title={name}
      className={className}
      data-settings-feedback=""
      data-ring="inside"
      onClick={() => openFeedback('idea', 'settings')}
    >
      <ChatIcon />
      <span className="cut">{name}</span>
    </button>
  )
}
