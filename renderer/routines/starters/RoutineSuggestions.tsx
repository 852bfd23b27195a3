/** Routines that start with one press. Each card goes once there is a routine of its name, or when it is hidden. */
import { type ReactNode, use, useState } from 'react'
import { changePrefList, readPrefList } from '#renderer/foundation/kept/prefs.ts'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { describeRrule } from '#renderer/foundation/schedule/schedules.ts'
import type { Routine } from '#renderer/foundation/schedule/snapshot.ts'
import { AppContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { MoonIcon, RepositoryIcon, SunIcon } from '#renderer/kit/icons/icons.ts'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { showUndoToast } from '#renderer/kit/toast/undoToast.ts'
import { Section } from '#renderer/routines/page/Section.tsx'
import styles from '#renderer/routines/page/routines.module.css'
import { useVuzezName } from '#renderer/routines/useDestinations.ts'
import { createStarterRoutine, type StarterId, starterIds, starterRoutine } from './starters.ts'

/**
 * As a `Record` over `StarterId`, this does not compile until an id that is added to `starterIds`
 * has an icon here too.
 */
const icons: Record<StarterId, ReactNode> = { brief: <SunIcon />, evening: <MoonIcon /> }

/**
 * Lets any stored string through. The hook below is called for the redraw and its result is
 * dropped, so there is no value to check.
 */
const isAny = (_: string): _ is string => true

interface SuggestionsProps {
  /** Null while none can be made. */
  routines: readonly Routine[] | null
}

export function RoutineSuggestions({ routines }: SuggestionsProps): ReactNode {
  // Draws anew when some are hidden in another window.
  usePref('routines.hidden', isAny, '')
  // Read afresh at each draw and not kept in state, which is why the hook above has to stay. The
  // list holds the ids of cards: those of starters and 'repository'.
  const hidden = readPrefList('routines.hidden')
  // Does not depend on `routines`, so this card can stand alone while they are still null.
  const canWatch = useMaintainer(({ available }) => available !== null) && !hidden.includes('repository')
  // A starter stays while its id is not hidden and no routine has exactly its name in the language
  // of now. With 'evening' hidden and a routine named as the 'brief' starter is, the list is
  // empty. Null `routines` give an empty list as well, so nothing is offered before it is known
  // what exists.
  const starters = routines
    ? starterIds.filter((id) => !hidden.includes(id) && !routines.some(({ name }) => name === starterRoutine(id).name))
    : []
  // Without this the section would stand there with its title and an empty list.
  if (starters.length === 0 && !canWatch) return null
  return (
    <Section name="suggestions" title={translate('routines.suggested')}>
      <ul>
        {starters.map((id) => (
          <StarterCard key={id} id={id} />
        ))}
        {canWatch && <WatchCard />}
      </ul>
    </Section>
  )
}

function StarterCard({ id }: { id: StarterId }) {
  // The store itself and not a piece of its state, so that `start` reads the state as it is at the
  // press and not as it was at the last draw.
  const app = use(AppContext)!
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  const vuzez = useVuzezName()
  const toasts = useToastManager()
  const [busy, setBusy] = useState(false)
  const { name, rrule } = starterRoutine(id)

  // Makes the routine through `createStarterRoutine` and tells the outcome in a toast. The card
  // does not take itself away: it goes when `routines` comes back with the new name in it.
  async function start(button: HTMLElement) {
    setBusy(true)
    const problem = await createStarterRoutine(app.getState(), api, workspace, id)
    setBusy(false)
    // Null means that it worked. An empty string is a failure without words of its own, as when
    // the home could not be had, and `||` puts the general text in its place; `??` would show an
    // empty title.
    if (problem !== null) return void toasts.add({ title: problem || translateLive('actions.not_done') })
    toasts.add({
      title: translateLive('routines.started', { name }),
      description: translateLive('routines.started_detail'),
    })
    // The row is about to go, and focus would be lost with it. It is moved on just when it is
    // still on this button, since the person may have gone elsewhere during the wait.
    if (document.activeElement === button) focusNeighbourOf(button.closest('li')!)
  }

  return (
    <Card
      {...{ id, name, busy }}
      icon={icons[id]}
      line={translate(`routines.${id}.line`, { name: vuzez })}
      when={describeRrule(rrule)}
      onStart={(button) => void start(button)}
    />
  )
}

/** Leads to the repositories, further down. */
function WatchCard() {
  const vuzez = useVuzezName()
  // Scrolls to the heading first and then focuses the first button of that section.
  // `preventScroll` keeps the focus from moving the page again, away from the heading. Where the
  // section is not drawn, nothing happens.
  function show() {
    const section = document.querySelector<HTMLElement>('[data-routines-section="repositories"]')
    section?.querySelector('h2')?.scrollIntoView({ block: 'start' })
    section?.querySelector('button')?.focus({ preventScroll: true })
  }
  return (
    <Card
      id="repository"
      name={translate('maintainer.suggest.title')}
      icon={<RepositoryIcon />}
      line={translate('maintainer.suggest.line', { name: vuzez })}
      onStart={show}
    />
  )
}

interface CardProps {
  /**
   * Also what is written to 'routines.hidden', so a changed id would bring back a card that
   * someone has hidden.
   */
  id: StarterId | 'repository'
  name: string
  icon: ReactNode
  line: string
  /**
   * Left out by the card for repositories, which has no schedule; its place in the row is then
   * empty.
   */
  when?: string
  busy?: boolean
  /**
   * Gets the pressed button, from which the caller can find the row and move focus on.
   */
  onStart(button: HTMLElement): void
}

function Card({ id, name, icon, line, when, busy = false, onStart }: CardProps) {
  const toasts = useToastManager()

  // Focus moves before the list changes, while the row is still in the page and has neighbours to
  // find.
  function hide(button: HTMLElement) {
    focusNeighbourOf(button.closest('li')!)
    // The id is taken out before it is added, so it is in the list once however often the card is
    // hidden. From ['brief', 'evening'], hiding 'brief' gives ['evening', 'brief'].
    changePrefList('routines.hidden', (ids) => [...ids.filter((other) => other !== id), id])
    // Takes out this id from the list as it is at the undo and does not put an old copy back. When
    // 'brief' and then 'evening' were hidden, undoing 'brief' leaves ['evening'].
    const undo = () => changePrefList('routines.hidden', (ids) => ids.filter((other) => other !== id))
    showUndoToast(toasts, translateLive('routines.hidden', { name }), undo)
  }

  return (
    <li className={styles.row} data-suggestion={id}>
      <div className={styles.start}>
        <span className={styles.mark} aria-hidden>
          {icon}
        </span>
        <span className={styles.words}>
          <h3 className="cut">{name}</h3>
          <small className="cut">{line}</small>
        </span>
      </div>
      <Button
        data-size="compact"
        aria-label={`${translate('routines.start')}: ${name}`}
        loading={busy}
        data-suggestion-start=""
        onClick={({ currentTarget }) => onStart(currentTarget)}
      >
        {translate('routines.start')}
      </Button>
      <div className={styles.fate}>
        <span className={styles.state}>{when}</span>
        <span className={styles.ways}>
          <Button
            variant="ghost"
            data-size="compact"
            aria-label={`${translate('routines.hide')}: ${name}`}
            data-suggestion-hide=""
            onClick={({ currentTarget }) => hide(currentTarget)}
          >
            {translate('routines.hide')}
          </Button>
        </span>
      </div>
    </li>
  )
}
