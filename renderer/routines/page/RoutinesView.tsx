/** Work that runs by itself, over the conversation: what waits for an answer, what runs and when, and what has come of it. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { listen } from '#renderer/kit/core/page/dom.ts'
import { RoutineForm } from '#renderer/routines/form/RoutineForm.tsx'
import { RepositoryView } from '#renderer/routines/repository/RepositoryView.tsx'
import { giveFocus } from '#renderer/shell/stores/elements.ts'
import { escapeToClose, isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { closeRoutines, openRoutines, setRoutinesAsk, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { RoutinesList } from './RoutinesList.tsx'
import styles from './routines.module.css'

export function RoutinesView(): ReactNode {
  useLocale()
  const ask = useRoutinesOverlay(({ ask }) => ask)
  const repoId = useRoutinesOverlay(({ page, repo }) => (page === 'repository' ? repo : null))
  const [query, setQuery] = useState('')
  const page = useRef<HTMLElement>(null)
  const isForm = ask?.kind === 'new' || ask?.kind === 'edit'

  // biome-ignore lint/correctness/useExhaustiveDependencies: each page has a heading of its own
  useEffect(() => {
    if (isForm) return
    const frame = requestAnimationFrame(() => {
      // Somebody may write in a dialog by then.
      if (isOverlayOpen()) return
      giveFocus(page.current?.querySelector<HTMLElement>('[data-routines-title], [data-repository-title]'))
    })
    return () => cancelAnimationFrame(frame)
  }, [isForm, repoId])

  useEffect(
    () =>
      listen(window, 'keydown', (event) => {
        if (event.key !== 'Escape') return
        escapeToClose(event, isOverlayOpen(), () => {
          // What was written stays for the next time.
          if (isForm) setRoutinesAsk(null)
          else if (repoId !== null) openRoutines('routines')
          else if (query) setQuery('')
          else closeRoutines()
        })
      }),
    [isForm, repoId, query],
  )

  return (
    <main
      ref={page}
      className={styles.place}
      data-vuzez-center=""
      data-routines={repoId === null ? 'routines' : 'repository'}
      aria-label={translate('routines.title')}
    >
      {isForm ? (
        <RoutineForm key={ask.kind === 'edit' ? ask.id : ''} editing={ask.kind === 'edit' ? ask.id : null} />
      ) : repoId !== null ? (
        <RepositoryView key={repoId} id={repoId} />
      ) : (
        <RoutinesList query={query} onQueryChange={setQuery} />
      )}
    </main>
  )
}
