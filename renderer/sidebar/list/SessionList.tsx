/** Every conversation that the window knows, in the sections that the person has chosen. */
import { type ReactNode, useRef } from 'react'
import { useStore } from 'zustand'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { PreferredStopToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { useFlipReorder } from '#renderer/kit/layout/pieces/useFlipReorder.ts'
import { ContextMenu } from '#renderer/kit/menu/Menu.tsx'
import { useRowCommands } from '#renderer/sidebar/actions/useRowCommands.ts'
import { SessionActionsContext, useListActions } from '#renderer/sidebar/actions/useSessionActions.ts'
import { useRowProps } from '#renderer/sidebar/row/rowProps.ts'
import { SessionRow } from '#renderer/sidebar/row/SessionRow.tsx'
import { sessionListStyles as styles } from '#renderer/sidebar/styles.ts'
import { ArchivedView, ListedView } from './ListBody.tsx'
import { ListHeader } from './ListHeader.tsx'
import { BlankSpaceMenu } from './ListMenus.tsx'
import type { DrawRow } from './Section.tsx'
import { useArrivals } from './useArrivals.ts'
import { useDragOrder } from './useDragOrder.ts'
import { useListView } from './useListView.ts'
import { findRow, useRowFocus } from './useRowFocus.ts'
import { useSessionFilter } from './useSessionFilter.ts'
import { useSessions } from './useSessions.ts'

export interface SessionListProps {
  onNew(): void
  /** Just before the list opens a conversation or a folder. */
  onNavigate(): void
  /** Scrolls with the conversations, after them. */
  children?: ReactNode
}

const idsOf = (rows: readonly { id: string }[]) => rows.map(({ id }) => id)

/**
 * Joins the hooks around one `list`: the sessions and the filter go in, and focus, dragging,
 * arrivals and row commands all work from what comes out. The same hooks run whether the archive
 * shows or not.
 */
export function SessionList({ onNew, onNavigate, children }: SessionListProps) {
  useLocale()
  const scroller = useRef<HTMLDivElement>(null)
  const activeId = useApp(({ activeId }) => activeId)
  const localRead = useApp(({ localRead }) => localRead)
  // The store itself is passed on to `useSessions`, while this component subscribes to its
  // contents on the next line.
  const { marks: marksStore, actions } = useListActions(onNavigate)
  const marks = useStore(marksStore)
  const filter = useSessionFilter()
  const sessions = useSessions(marksStore, filter.found)
  // Only one row id is handed over: the one being edited comes first, then the one being
  // confirmed, then the one whose menu is open.
  const list = useListView(sessions, filter, marks.editing ?? marks.confirming ?? marks.menu)
  const buildSessionRowProps = useRowProps(list, marks)
  const { order, drag } = useDragOrder(list)
  const arrived = useArrivals(idsOf(list.listed), localRead || list.listed.length > 0)

  const sections = list.showsArchive ? [] : list.sections
  const others = list.showsArchive ? list.archived : list.showsHidden ? list.hidden : []
  // Must match what the body draws, and in the same order, because focus relies on it. With a and
  // b in one section, c in the next and d hidden but showing, it's a, b, c, d. In the archive it's
  // the archived rows alone.
  const shownIds = idsOf([...sections.flatMap(({ shown }) => shown), ...others])
  // For a null id, focus goes to the new-session button of the surrounding sidebar, which lies
  // outside this list and so is searched for from the closest sidebar element.
  const focus = useRowFocus(shownIds, (id) =>
    id === null
      ? scroller.current?.closest('[data-sidebar]')?.querySelector<HTMLElement>('[data-nav="new-session"]')
      : findRow(id),
  )
  // The section key is part of each entry, so a row that moves to another section counts as a
  // different one. Archived and hidden rows take no part.
  useFlipReorder(
    scroller,
    sections.flatMap(({ key, shown }) => shown.map(({ id }) => `${key}:${id}`)),
  )
  // A command can concern a row that isn't on screen, so the list first switches into the archive
  // or out of it, and brings out the hidden rows if the session is among them.
  useRowCommands(actions, sessions, (session) => {
    list.setShowsArchive(session.archived)
    if (list.hidden.includes(session)) list.setShowsHidden(true)
  })

  // Manual order is passed only to local, unarchived rows under the custom sort; others get
  // undefined. The drop position goes only to the row being dragged over.
  const drawRow: DrawRow = (session, sectionKey) => (
    <SessionRow
      key={session.id}
      {...buildSessionRowProps(session, sectionKey)}
      arrived={arrived.has(session.id)}
      focus={focus}
      order={list.sort === 'custom' && session.local && !session.archived ? order : undefined}
      dropPosition={drag?.overId === session.id ? drag.position : undefined}
    />
  )

  // The active conversation may be folded or filtered away, and then the toolbar is told that it
  // has no preferred stop. The scroller's tab index lets code focus it without making it a stop
  // for the Tab key.
  return (
    <SessionActionsContext value={actions}>
      <PreferredStopToolbar
        className={styles.list}
        orientation="vertical"
        loop={false}
        hasPreferredStop={activeId !== null && shownIds.includes(activeId)}
        aria-label={translate('sessions.title')}
        data-sessions
      >
        <ListHeader list={list} marking={marks.marking} />
        <div ref={scroller} className={`${styles.scroller} scroll`} tabIndex={-1}>
          {list.showsArchive ? (
            <ArchivedView list={list} drawRow={drawRow} />
          ) : (
            <ListedView list={list} drawRow={drawRow} onNavigate={onNavigate} />
          )}
          {children}
          <ContextMenu menu={<BlankSpaceMenu list={list} onNew={onNew} />}>
            <div className={styles.blank} />
          </ContextMenu>
        </div>
      </PreferredStopToolbar>
    </SessionActionsContext>
  )
}
