/** All that is worked on: where it runs, and what it needs from the person. */
import { type ReactNode, useDeferredValue, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { approvalSessionFor } from '#renderer/foundation/fleet/work.ts'
import { useApp, useRegistry } from '#renderer/foundation/state/contexts.ts'
import { answerableApprovals } from '#renderer/foundation/state/conversations/approvals.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { PlaceSkeleton } from '#renderer/places/frame/PlaceSkeleton.tsx'
import { useRowFocus } from '#renderer/sidebar/list/useRowFocus.ts'
import { type AccountWorkRow, accountRowsNotHere } from './account.ts'
import { AccountWorkSection } from './AccountWorkSection.tsx'
import type { RowActions } from './Answers.tsx'
import { buildBoard, countNeeds, everything, type Looking } from './board.ts'
import { CatchUp } from './CatchUp.tsx'
import { buildCatchUp } from './catchUp.ts'
import { FleetCoordinatorSection } from './coordinator/FleetCoordinatorSection.tsx'
import { useWorkPreferences } from './preferences.ts'
import { useAccountWork } from './useAccountWork.ts'
import { useAnswers } from './useAnswers.ts'
import { useWork } from './useWork.ts'
import { useWorkKeys } from './useWorkKeys.ts'
import { useKeptList } from './useWorkRows.ts'
import styles from './work.module.css'
import { WorkBoard } from './WorkBoard.tsx'
import { WorkBoardRow } from './WorkBoardRow.tsx'
import { WorkFilters } from './WorkFilters.tsx'
import { useStart, WorkHead } from './WorkHead.tsx'

/**
 * One shared empty array. A fresh `[]` on each draw would be a new dependency each time and would
 * have the account's rows and the board built again for nothing.
 */
const none: readonly never[] = []

/** One that is listed is opened as such; others are found by their id. */
function useOpenSession() {
  const open = useApp(({ open }) => open)
  const openResumed = useApp(({ openResumed }) => openResumed)
  const registry = useRegistry()
  // The title matters just for a conversation that the registry lacks, where `openResumed` gets it
  // along with the id; callers who have none leave it null.
  return (id: string, title: string | null = null) => (registry.has(id) ? open(id) : openResumed(id, title))
}

/** One that no list here has may have begun elsewhere a moment ago. */
function useOpenOfAccount() {
  const open = useApp(({ open }) => open)
  const refresh = useApp(({ refresh }) => refresh)
  const waiting = useApp(({ waiting }) => waiting)
  const registry = useRegistry()
  const toasts = useToastManager()
  return async ({ localIds }: AccountWorkRow) => {
    // Asked twice, before and after the refresh, because the registry may have gained the
    // conversation in between. The ids are tried in the order of `localIds`: the account's own
    // first, then the engine's where there is one.
    const find = () => localIds.find((one) => registry.has(one))
    // Taken before the refresh and asked after it, so the order matters. If the answer is no by
    // then, nothing is opened and no toast appears.
    const isWaiting = waiting()
    if (!find()) await refresh(true)
    if (!isWaiting()) return
    const id = find()
    if (id) open(id)
    else toasts.add({ title: translate('projects.session_unopened') })
  }
}

/** Handlers that stay the same, though what they do changes: rows aren't drawn again for them. */
function useSteady<Handlers extends object>(handlers: Handlers): Handlers {
  const latest = useRef(handlers)
  // Runs after each commit, as it has no list of dependencies, and before the browser paints. So a
  // handler called by a press sees the values of the latest draw, not those of the first.
  useLayoutEffect(() => {
    latest.current = handlers
  })
  // The state is set up once and its setter is thrown away, which keeps the returned object the
  // same for the component's whole life. Its names are those of the first draw: a handler that is
  // added to the object later would be missing here.
  return useState(() => {
    const call =
      (name: keyof Handlers) =>
      (...given: unknown[]) =>
        (latest.current[name] as (...given: unknown[]) => unknown)(...given)
    return Object.fromEntries(Object.keys(handlers).map((name) => [name, call(name as keyof Handlers)])) as Handlers
  })[0]
}

export function WorkPlace(): ReactNode {
  useLocale()
  const preferences = useWorkPreferences()
  // A mere counter: its value means nothing, but each change is a new argument for `useWork`,
  // `useAccountWork` and the coordinator's section. The functional update lets two calls in one
  // batch count as two.
  const [refreshes, setRefreshes] = useState(0)
  const lookAgain = () => setRefreshes((count) => count + 1)
  const refresh = useApp(({ refresh }) => refresh)
  /** Conversations may have begun of which this window hasn't heard. */
  function lookEverywhere() {
    lookAgain()
    void refresh()
  }
  /** The moment that the summary tells of; null while nobody reads it. */
  const [caughtUp, catchUp] = useState<number | null>(null)
  // Both this and the account's list take the same counter, so one press of refresh reaches both.
  const work = useWork(refreshes)
  // `answers` maps an approval's id to how far its answer has come. It is used twice below: to
  // hide what is decided, and to tell each row the state of its own answer.
  const { answers, decide } = useAnswers(lookAgain)
  const [looking, setLooking] = useState<Looking>(everything)
  const [peeked, setPeeked] = useState<ReadonlySet<string>>(new Set())
  const open = useOpenSession()
  const openOfAccount = useOpenOfAccount()
  const { start } = useStart(preferences)
  const registry = useRegistry()
  const search = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  useWorkKeys(list, search)

  // These are the unsifted sources. The summary and the number of needs are built from them, so
  // that choosing a filter changes the list but not what the page says is waiting.
  const { rows, agentRuns, fleetRuns, computers } = work
  const { work: ofAccount, loadMore, retry } = useAccountWork(refreshes)
  const accountRows = ofAccount.kind === 'ready' ? ofAccount.rows : none
  // A conversation that this window lists itself is left out, whichever of its ids matches. With
  // five account rows of which two are listed here, three go to the board, and `above` tells the
  // section of the other two.
  const account = useMemo(() => accountRowsNotHere(accountRows, new Set(rows.map(({ id }) => id))), [accountRows, rows])
  // An approval leaves the page as soon as its answer counts as decided, without waiting for the
  // next list from `useWork`. One whose answer stands at anything else stays, and its row shows
  // that state.
  const approvals = useMemo(
    () => work.approvals.filter(({ approval_id: id }) => answers.get(id) !== 'decided'),
    [work.approvals, answers],
  )
  // A long list follows the letters in its own time.
  const asked = useDeferredValue(looking)
  // The filters draw from `looking` at once, while the board is built from the deferred `asked`.
  // Typing stays quick, and for a moment the list may still answer the earlier letters.
  const { sort, status, environment, pinned } = preferences
  const board = useMemo(
    () =>
      buildBoard({
        ...{ sessions: rows, account, agentRuns, fleetRuns, approvals, sort, pinnedIds: pinned, looking: asked },
        filters: { status, environment },
      }),
    [rows, account, agentRuns, fleetRuns, approvals, sort, pinned, asked, status, environment],
  )
  // From here on the rows are drawn and focused from `items`, not from `board.items`, so that both
  // go by the same list.
  const items = useKeptList(board.items)
  // An id of null sends the focus to the search field. `CSS.escape` lets an id hold quotes or
  // backslashes without breaking the selector, and the child selector picks the row's opening
  // control, not its other buttons.
  const focus = useRowFocus(
    items.map(({ id }) => id),
    (id) =>
      id === null
        ? search.current
        : list.current?.querySelector<HTMLElement>(`[data-work-item="${CSS.escape(id)}"] > [data-work-open]`),
  )
  // Isn't memoized, so the lookup through the registry is skipped while there is no approval that
  // could need an owner.
  const owners =
    approvals.length > 0
      ? answerableApprovals(
          registry,
          rows.map(({ id }) => id),
        )
      : new Map()
  const failures = new Set(work.failures.map(({ id }) => id))

  // `RowActions` is passed to each row. Through `useSteady` the object stays the same, though
  // `open`, `decide` and the closures below are made anew on each draw.
  const actions = useSteady<RowActions>({
    ...{ open, decide, togglePin: preferences.togglePin },
    // Makes a new set each time: changing the old one in place would leave React with the same
    // reference, and nothing would be drawn. Open rows are kept by id, so a row stays open when
    // the order changes.
    togglePeek: (id) =>
      setPeeked((before) => new Set(before.has(id) ? [...before].filter((one) => one !== id) : [...before, id])),
    // One conversation may have several failure notices; all that carry its id go at once.
    dismissFailure: (id) => work.notices.dismiss(work.failures.filter((one) => one.id === id)),
  })

  // Puts back what narrows the list: repository, agent and search in this component, status and
  // environment in the preferences. The order, the pins and the coordinator's section stay as they
  // were chosen.
  function reset() {
    setLooking(everything)
    preferences.setStatus('all')
    preferences.setEnvironment('all')
  }

  // Counted from `approvals` without the decided ones and from `account` without the rows listed
  // here, or the same need would be counted twice.
  const needs = countNeeds(rows, approvals, account, agentRuns)
  return (
    <div>
      <WorkHead
        {...{ work, preferences }}
        catchingUp={board.hasWork ? caughtUp !== null : null}
        onCatchUp={() => catchUp(caughtUp === null ? Date.now() : null)}
        onRefresh={() => {
          lookEverywhere()
          // While the summary is open, a refresh also moves its moment to now, since what counts
          // as quiet is measured from there. A closed summary stays closed.
          if (caughtUp !== null) catchUp(Date.now())
        }}
      />
      <p className={styles.subtitle}>
        {translate('work.sub')} {needs > 0 && <strong>{translatePlural('sessions.needs_you_hidden', needs)}</strong>}
      </p>
      {preferences.coordinates && (
        <FleetCoordinatorSection
          {...{ work, refreshes }}
          onOpenSession={open}
          onRefresh={lookEverywhere}
          onStartLocalWorker={start ?? undefined}
        />
      )}
      {board.hasWork && caughtUp !== null && (
        <CatchUp
          digest={buildCatchUp({ rows, account, approvals, agentRuns, fleetRuns, computers }, caughtUp)}
          onOpen={({ sessionId, title }) => sessionId && open(sessionId, title)}
        />
      )}
      {board.hasWork && (
        <WorkFilters
          {...{ board, preferences, looking, search }}
          onLook={(change) => setLooking((before) => ({ ...before, ...change }))}
          onReset={reset}
        />
      )}
      <div ref={list} className={styles.lots}>
        {items.length > 0 ? (
          <WorkBoard
            {...{ items, preferences }}
            drawRow={(item) => (
              <WorkBoardRow
                key={item.id}
                {...{ item, actions, focus }}
                namesAgent={board.namesAgents}
                isPeeked={peeked.has(item.id)}
                answering={item.kind === 'approval' ? answers.get(item.approval.approval_id) : undefined}
                owner={item.kind === 'approval' ? approvalSessionFor(item.approval, owners) : null}
                hasFailure={item.kind === 'session' && failures.has(item.workRow.id)}
              />
            )}
          />
        ) : (
          board.account.length === 0 && <Nothing isSiftedOut={board.hasWork} />
        )}
        {ofAccount.kind !== 'signed_out' && (
          <AccountWorkSection
            work={ofAccount}
            rows={board.account}
            above={accountRows.length - account.length}
            computerName={(id) => computers.get(id)}
            onMore={loadMore}
            onRetry={retry}
            onOpen={openOfAccount}
          />
        )}
      </div>
      {board.hasWork && <p className={styles.hint}>{translate('work.shortcuts_hint')}</p>}
    </div>
  )
}

/** Where the Engine hasn't told yet what it has, nobody knows that there is nothing. */
function Nothing({ isSiftedOut }: { isSiftedOut: boolean }) {
  // Told apart from a sifted list: where filters hide everything, there is work, so the answer is
  // known and the skeleton isn't needed.
  const isKnown = useApp(({ localRead }) => localRead)
  if (!isKnown && !isSiftedOut) return <PlaceSkeleton />
  return (
    <p role="status" className={styles.nothing}>
      {translate(isSiftedOut ? 'sessions.no_matches' : 'work.empty')}
    </p>
  )
}
