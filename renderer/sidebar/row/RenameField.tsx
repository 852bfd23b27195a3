import { type KeyboardEvent, useEffect, useRef } from 'react'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useSessionActions } from '#renderer/sidebar/actions/useSessionActions.ts'
import { refocusRow } from '#renderer/sidebar/list/useRowFocus.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { sessionListStyles as styles } from '#renderer/sidebar/styles.ts'

/** Takes the row's place while its title is written. */
export function RenameField({ id, title }: { id: string; title: string }) {
  const { edit, rename } = useSessionActions()
  const field = useRef<HTMLInputElement>(null)
  // A field that is taken away also loses the focus, which must not count as a second end.
  const hasEnded = useRef(false)
  /** Who thinks of a better title while they write goes on writing there. */
  const origin = useRef<HTMLElement>(null)

  useEffect(() => {
    origin.current = focusedElement()
    field.current?.focus()
    field.current?.select()
  }, [])

  function end(keeps: boolean) {
    if (hasEnded.current || !field.current) return
    hasEnded.current = true
    const text = field.current.value.trim()
    edit(null)
    if (keeps && text !== title) void rename(id, text)
    refocusRow(id)
  }

  function hearKey(event: KeyboardEvent) {
    if (isImeComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    event.stopPropagation()
    end(event.key === 'Enter')
    giveFocus(origin.current)
  }

  return (
    <div className={`${styles.field} ${styles.rename}`}>
      <input
        ref={field}
        dir="auto"
        aria-label={translate('menu.rename')}
        defaultValue={title}
        onKeyDown={hearKey}
        onBlur={() => end(true)}
      />
    </div>
  )
}
