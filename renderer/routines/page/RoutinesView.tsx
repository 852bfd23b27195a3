/** Work that runs by itself, over the conversation: what waits for an answer, what runs and when, and what has come of it. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { RoutineForm } from '#renderer/routines/form/RoutineForm.tsx'
import { giveFocus } from '#renderer/shell/stores/elements.ts'
import { escapeToClose, isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { closeRoutines, setRoutinesAsk, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { RoutinesList } from './RoutinesList.tsx'
import styles from './routines.module.css'

export function RoutinesView(): ReactNode {
  useLocale()
  const ask = useRoutinesOverlay(({ ask }) => ask)
  const [query, setQuery] = useState('')
  const page = useRef<HTMLElement>(null)
  const isForm = ask?.kind === 'new' || ask?.kind === 'edit'

  useEffect(() => {
    if (isForm) return
    const frame = requestAnimationFrame(() => {
      giveFocus(page.current?.querySelector<HTMLElement>('[data-routines-title]'))
    })
    return () => cancelAnimationFrame(frame)
  }, [isForm])

  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        if (event.key !== 'Escape') return
        escapeToClose(event, isOverlayOpen(), () => {
          // What was written stays for the next time.
          if (isForm) setRoutinesAsk(null)
          else if (query) setQuery('')
          else closeRoutines()
        })
      }),
    [isForm, query],
  )

  return (
    <main
      ref={page}
      className={styles.place}
      data-vuzez-center=""
      data-routines="routines"
      aria-label={translate('routines.title')}
    >
      {isForm ? (
        <RoutineForm key={ask.kind === 'edit' ? ask.id : ''} editing={ask.kind === 'edit' ? ask.id : null} />
      ) : (
        <RoutinesList query={query} onQueryChange={setQuery} />
      )}
    </main>
  )
}
