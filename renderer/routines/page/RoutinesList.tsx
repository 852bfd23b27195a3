/*
 * Draws the page of routines from one snapshot, which is narrowed to the open folder and then by
 * the search text before it is split into routines, check-ins and tasks. How far the engine can be
 * reached decides what is drawn: placeholders, a message, rows that can just be read, or rows with
 * their actions. Missed runs come straight from the snapshot and pass by both filters. Changes
 * aren't made here: buttons set an ask in the routines store, and the rows get what they need
 * through `RowContext`.
 */
import { type ReactNode, useCallback, useMemo, useState } from 'react'
import { planInComposer } from '#renderer/foundation/kept/composer.ts'
import { type RoutinesSnapshot, isUnderWay, useRoutinesSnapshot } from '#renderer/foundation/schedule/snapshot.ts'
import { bumpRoutinesVersion } from '#renderer/foundation/schedule/version.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { RoutineSuggestions } from '#renderer/routines/starters/RoutineSuggestions.tsx'
import { RepositoriesSection } from '#renderer/routines/repository/RepositoriesSection.tsx'
import { useDestinationText, useVuzezName } from '#renderer/routines/useDestinations.ts'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { wasAwayAt } from '#renderer/shell/stores/away.ts'
import { closeRoutines, closeRoutinesAndOpen, setRoutinesAsk } from '#renderer/shell/stores/routines.ts'
import { useListClock } from '#renderer/sidebar/list/useListClock.ts'
import { countOf, filterRoutines, ofFolder } from './filter.ts'
import { MissedRuns } from './MissedRuns.tsx'
import { RowContext } from './Row.tsx'
import styles from './routines.module.css'
import { CheckInRow, RoutineRow, TaskRow } from './rows.tsx'
import { RowsComing, Section } from './Section.tsx'
import { Sheet } from './Sheet.tsx'

interface RoutinesListProps {
  /**
   * Held by the caller, so the text doesn't depend on this list staying mounted.
   */
  query: string
  onQueryChange(query: string): void
}

/** Whether there is anything to show, and whether it can be changed. */
function useStanding({ available, stale }: RoutinesSnapshot) {
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  // `available` has three values, and null means not known yet. With a ready engine, null is
  // loading and not blocked, so a new routine can be asked for meanwhile.
  const isBlocked = !isReady || available === false
  // Blocked doesn't mean empty. With the engine down and `available` still true, or the snapshot
  // stale, the known rows stay without their actions. With the engine down, `available` null and
  // nothing stale, there is nothing to show, and that is unreachable.
  return {
    isBlocked,
    isUnreachable: isBlocked && !stale && available !== true,
    isLoading: isReady && available === null,
  }
}

export function RoutinesList({ query, onQueryChange }: RoutinesListProps): ReactNode {
  const { snapshot, refreshing } = useRoutinesSnapshot()
  const folder = useHost(({ state }) => state.workspace)
  const name = useVuzezName()
  const context = useCommandContext()
  const { isBlocked, isUnreachable, isLoading } = useStanding(snapshot)
  // Two steps, so that typing in the search repeats the second one and leaves the narrowing by
  // folder as it is.
  const lists = useMemo(() => ofFolder(snapshot, folder), [snapshot, folder])
  const shown = useMemo(() => filterRoutines(lists, query), [lists, query])
  // Blanks alone are no search: the suggestions stay, and empty sections say that they are empty
  // instead of that nothing matches.
  const isFiltered = query.trim() !== ''
  // Counts before the search is applied. Counted after it, the search field would vanish under the
  // person's hands as soon as nothing matched.
  const hasAny = countOf(lists) > 0
  const { missed } = snapshot

  // The title's `tabIndex` of -1 lets code put the focus on it without making it a stop for the
  // Tab key.
  const head = (
    <>
      <h1 tabIndex={-1} data-routines-title="">
        {translate('routines.title')}
      </h1>
      <span className="space" />
      {hasAny && (
        <SearchField
          className={styles.search}
          label={translate('nav.search')}
          placeholder={translate('nav.search')}
          value={query}
          onValueChange={onQueryChange}
          marker="routines-filter"
        />
      )}
      {!isBlocked && (
        <Button variant="primary" data-routines-new="" onClick={() => setRoutinesAsk({ kind: 'new' })}>
          {translate('routines.new')}
        </Button>
      )}
    </>
  )
  // The null context is what makes the rows below read-only. A search that finds nothing in any of
  // the three lists gets one message with a way to reset it; if one list has a match, all three
  // sections stay and the empty ones say so themselves.
  return (
    <Sheet head={head}>
      <RowContext value={isBlocked ? null : context}>
        <p className={styles.lead}>{translate('routines.subtitle', { name })}</p>
        {snapshot.retryable && (
          <Notice
            tone="warning"
            title={translate('state.reconnecting')}
            action={{ label: translate('action.try_again'), onPress: bumpRoutinesVersion, loading: refreshing }}
          />
        )}
        {missed.length > 0 && <MissedRuns missed={missed} routines={snapshot.routines} />}
        {!isFiltered && <RoutineSuggestions routines={!isBlocked && snapshot.available ? lists.routines : null} />}
        {isFiltered && countOf(shown) === 0 ? (
          <div className={styles.nothing} data-routines-no-matches="">
            <p>{translate('ui.list.no_results')}</p>
            <Button variant="ghost" onClick={() => onQueryChange('')}>
              {translate('sessions.reset_filters')}
            </Button>
          </div>
        ) : (
          <Lists {...{ shown, isFiltered, isBlocked, isUnreachable, isLoading }} />
        )}
        <RepositoriesSection />
      </RowContext>
    </Sheet>
  )
}

interface ListsProps extends ReturnType<typeof useStanding> {
  shown: ReturnType<typeof filterRoutines>
  isFiltered: boolean
}

/** Who has hundreds searches; drawing them all would take seconds. */
const shownAtOnce = 50
/**
 * Made once outside the component, so the ref is the same on each render. React detaches and
 * attaches a callback ref again whenever it is given a new function.
 */
const handsFocusOn = handsFocusWithin('section')

/**
 * Shows the three lists by the same pattern: placeholders while loading, then rows, then a line
 * for an empty list once that is certain.
 */
function Lists({ shown, isFiltered, isBlocked, isUnreachable, isLoading }: ListsProps) {
  const { routines, checkIns, tasks } = shown
  // Limits the routines, not the other two lists. Of 120, the first 50 are drawn, then 100, then
  // all, and the button goes. A search without any match takes this component away, so the count
  // begins at 50 again afterwards.
  const [most, setMost] = useState(shownAtOnce)
  const open = useApp(({ open }) => open)
  // Keeps its identity as long as `open` does, so the rows don't get a new function on each tick
  // of the clock.
  const onOpen = useCallback((id: string) => closeRoutinesAndOpen(open, id), [open])
  const placeOf = useDestinationText()
  const now = new Date(useListClock())
  // A text that changes with the day and the offset of the time zone, not with the hour. At 10:00
  // and 11:00 of one day the rows get the same value; midnight or a move to another zone gives
  // them a new one.
  const today = `${now.toDateString()} ${now.getTimezoneOffset()}`
  const isHere = useHost(({ state: { engine } }) => engine.source === 'launched' || engine.source === 'adopted')
  // An empty list means something just when the snapshot could be read. Until then no section
  // claims to be empty.
  const isKnown = !isUnreachable && !isLoading
  // Null instead of 0 while nobody knows, as a 0 would say that there are none.
  const count = (rows: readonly unknown[]) => (isKnown ? rows.length : null)
  const common = { today, onOpen }
  // Gives false when nothing is loading, which React draws as nothing.
  const coming = (rows: number) => isLoading && <RowsComing rows={rows} label={translate('ui.loading')} />

  // When unreachable, the first section carries the message for all and the other two are left
  // out, so it isn't said three times.
  return (
    <>
      <Section name="scheduled" title={translate('routines.scheduled')} count={count(routines)}>
        {isUnreachable && <p className={styles.said}>{translate('routines.unreachable')}</p>}
        {coming(3)}
        {routines.length > 0 && (
          <>
            <ul>
              {routines.slice(0, most).map((routine) => (
                <RoutineRow
                  key={routine.id}
                  thing={routine}
                  place={placeOf(routine.destination_thread_id)}
                  {...common}
                />
              ))}
            </ul>
            {routines.length > most && (
              <Button ref={handsFocusOn} variant="ghost" onClick={() => setMost(most + shownAtOnce)}>
                {translate('routines.more')}
              </Button>
            )}
            {isHere && <p className={styles.remark}>{translate('routines.this_computer')}</p>}
          </>
        )}
        {isKnown && routines.length === 0 && (isFiltered ? <NoResults /> : <NoRoutines isBlocked={isBlocked} />)}
      </Section>
      {!isUnreachable && (
        <>
          <Section
            name="check-ins"
            title={translate('routines.check_ins')}
            count={count(checkIns)}
            aside={
              !isBlocked && (
                <Button
                  variant="ghost"
                  data-size="compact"
                  data-check-in-new=""
                  onClick={() => setRoutinesAsk({ kind: 'check_in', threadId: null })}
                >
                  {translate('routines.check_in_later')}
                </Button>
              )
            }
          >
            {coming(2)}
            <ul>
              {checkIns.map((one) => (
                <CheckInRow
                  key={one.trigger_id}
                  thing={one}
                  place={placeOf(one.thread_id ?? one.destination_thread_id)}
                  {...common}
                />
              ))}
            </ul>
            {isKnown &&
              checkIns.length === 0 &&
              (isFiltered ? <NoResults /> : <p className={styles.said}>{translate('routines.no_check_ins')}</p>)}
          </Section>
          <Section
            name="tasks"
            title={translate('routines.tasks')}
            count={count(tasks)}
            remark={tasks.length > 0 ? translate(tasksRemark(tasks)) : null}
          >
            {coming(2)}
            <ul>
              {tasks.map((task) => (
                <TaskRow key={task.id} thing={task} place="" {...common} />
              ))}
            </ul>
            {isKnown &&
              tasks.length === 0 &&
              (isFiltered ? <NoResults /> : <p className={styles.said}>{translate('routines.no_tasks')}</p>)}
          </Section>
        </>
      )}
    </>
  )
}

/**
 * Picks the key of a text, not the text. One task that is over and ended while the person was away
 * is enough for the first; tasks still under way don't count, whatever their end time holds.
 */
const tasksRemark = (tasks: ListsProps['shown']['tasks']) =>
  tasks.some(({ status, ended_at }) => !isUnderWay(status) && wasAwayAt(ended_at))
    ? 'routines.tasks_line'
    : 'routines.tasks_line_here'

/**
 * For a section without a match while another one has some. No match anywhere is handled by
 * `RoutinesList`, which doesn't draw the sections then.
 */
const NoResults = () => <p className={styles.said}>{translate('ui.list.no_results')}</p>

/**
 * Stands in for the list when there are no routines and no search is on. While blocked, the words
 * stay and both buttons go, since neither way could lead to a routine.
 */
function NoRoutines({ isBlocked }: { isBlocked: boolean }) {
  const startNew = useApp(({ startNew }) => startNew)
  function plan() {
    // The order matters: the page closes first and doesn't give the focus back to where it was, as
    // the new conversation is to have it. The composer is set to planning last, once that
    // conversation has been started.
    closeRoutines({ restoreFocus: false })
    startNew()
    planInComposer()
  }
  return (
    <div className={styles.nothing} data-routines-empty="">
      <p>{translate('routines.none')}</p>
      <p>{translate('routines.empty_example')}</p>
      {!isBlocked && (
        <div>
          <Button data-routines-empty-new="" onClick={() => setRoutinesAsk({ kind: 'new' })}>
            {translate('routines.new')}
          </Button>
          <Button variant="ghost" data-routines-empty-session="" onClick={plan}>
            {translate('routines.start_in_session')}
          </Button>
        </div>
      )}
    </div>
  )
}
