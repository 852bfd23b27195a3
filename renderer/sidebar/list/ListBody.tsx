/** What stands below the list's header: the sections, or what there is to say in their place. */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { type FolderEntry, plainPath, recentFolderEntries } from '#renderer/foundation/state/list/folders.ts'
import { DEFAULT_SESSIONS_VIEW } from '#renderer/foundation/state/list/view.ts'
import { threadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PreferredStopButton } from '#renderer/kit/button/StyledToolbar.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { setPaletteOverlay } from '#renderer/shell/stores/palette.ts'
import { InvitesInbox, TerminalSessionsGroup } from '#renderer/sidebar/slots.ts'
import { sessionRowStyles as rowStyles, sessionListStyles as styles } from '#renderer/sidebar/styles.ts'
import { focusFilterToggle } from './ListHeader.tsx'
import { type DrawRow, PlainSection, Section } from './Section.tsx'
import type { ListView } from './useListView.ts'

/**
 * Both bodies take the same pair, so the parent decides how a row looks and the bodies only decide
 * which rows appear and under which section key.
 */
interface BodyProps {
  list: ListView
  drawRow: DrawRow
}

const QuietNotice = ({ text }: { text: string }) => (
  <div role="status" className={styles.notice}>
    <Notice announce={false}>{text}</Notice>
  </div>
)

/**
 * Without rows, the text depends on the filter: nothing while a search still runs, since rows may
 * yet arrive, then "no matches" if something filters, or "no archived" if nothing does.
 */
export const ArchivedView = ({ list: { archived, filter }, drawRow }: BodyProps) => (
  <PlainSection name="archived" label={translate('sessions.archived')}>
    {archived.length > 0 ? (
      <ul className={styles.rows}>{archived.map((session) => drawRow(session, 'archived'))}</ul>
    ) : (
      !filter.searching && (
        <QuietNotice text={translate(filter.isFiltering ? 'sessions.no_matches' : 'sessions.no_archived')} />
      )
    )}
  </PlainSection>
)

/**
 * Several pieces can stand here at once, each under its own condition. With no rows, no filter,
 * the engine ready and the lists unread, the placeholder shows and both the empty text and the
 * recent folders wait. Once all is read, folders take the place of the empty text if there are
 * any. The inbox at the top also shows with no rows at all, because `every` is true for an empty
 * list.
 */
export function ListedView({ list, drawRow, onNavigate }: BodyProps & { onNavigate(): void }) {
  const { sections, visible, hidden, isFiltered, filter } = list
  const localRead = useApp(({ localRead }) => localRead)
  const cloudAway = useApp(({ cloudAway }) => cloudAway)
  // In other engine states the placeholder stays away even if nothing has been read, and a bare
  // list goes straight on to its empty text or the recent folders.
  const isEngineThere = useHost(({ state }) => state.engine.state === 'starting' || state.engine.state === 'ready')
  // An empty list under a filter isn't bare: it gets the "no matches" notice, and neither the
  // placeholder nor the recent folders.
  const isBare = visible.length === 0 && !isFiltered
  const api = useHost(({ api }) => api)
  // The hook stands left of `&&` so that it runs on every render. With `localRead` first it would
  // be skipped while that is false, and React needs the same hooks in the same order each time.
  const isRead = useStore(threadSummaries(api).store, ({ isRead }) => isRead) && localRead
  const isLoading = isBare && !isRead && isEngineThere
  const folders = useRecentFolders(visible.length === 0)

  // The button that calls this shows only while the list is filtered, so it may vanish under the
  // focus. Focus therefore moves to the header's filter button, which stays.
  function resetFilters() {
    list.preferences.setFilter(DEFAULT_SESSIONS_VIEW.filter)
    filter.setQuery(null)
    focusFilterToggle()
  }

  // The caller hears of the navigation before the palette opens, and the palette takes over the
  // text already typed here.
  function searchAll() {
    onNavigate()
    setPaletteOverlay({ palette: true, mode: 'all', query: filter.query! })
  }

  return (
    <>
      {isFiltered && (
        <Button variant="ghost" className={styles.reset} onClick={resetFilters} data-size="compact" data-ring="inside">
          {translate('sessions.reset_filters')}
        </Button>
      )}
      {isFiltered && visible.length === 0 && !filter.searching && (
        <QuietNotice text={translate('sessions.no_matches')} />
      )}
      {isLoading && <Loading />}
      {!isFiltered && visible.every(({ local }) => local) && (
        <InvitesInbox heading={translate('nav.groups')} onNavigate={onNavigate} />
      )}
      {sections.map((section) => (
        <Section key={section.key} section={section} drawRow={drawRow}>
          {section.key === 'groups' && <InvitesInbox onNavigate={onNavigate} />}
        </Section>
      ))}
      {filter.hasOthers && (
        <Button variant="ghost" className={styles.reset} onClick={searchAll} data-size="compact" data-ring="inside">
          {translate('palette.show_more')}
        </Button>
      )}
      {cloudAway && !isFiltered && <QuietNotice text={translate('env.unreachable')} />}
      {isBare && !isLoading && !cloudAway && folders.length === 0 && (
        <p className={styles.empty}>{translate('sessions.empty')}</p>
      )}
      {isBare && !isLoading && folders.length > 0 && <RecentFolders folders={folders} onNavigate={onNavigate} />}
      <TerminalSessionsGroup {...list.terminal} onNavigate={onNavigate} />
      {list.showsHidden && hidden.length > 0 && (
        <PlainSection name="hidden" label={translate('sessions.hidden_sessions')}>
          <ul className={styles.rows}>{hidden.map((session) => drawRow(session, 'hidden'))}</ul>
        </PlainSection>
      )}
    </>
  )
}

/**
 * The widths serve as React keys too, so they have to differ from each other.
 */
const Loading = () => (
  <div role="status" aria-busy className={styles.loading}>
    <span className="unseen">{translate('sessions.loading')}</span>
    {['46%', '62%', '38%'].map((width) => (
      <Skeleton key={width} shape="text" width={width} />
    ))}
  </div>
)

/** None while a folder is open. */
function useRecentFolders(isListEmpty: boolean): FolderEntry[] {
  const api = useHost(({ api }) => api)
  const scratch = useHost(({ state }) => state.scratchFolder)
  // Folders are wanted only with no workspace open and no visible rows. Here too the hook comes
  // before `&&`, so it's never skipped.
  const isWanted = useHost(({ state }) => state.workspace === null) && isListEmpty
  const [paths, setPaths] = useState<readonly string[]>([])
  // The host is asked again whenever the list becomes wanted. If it has no such method, the
  // optional call skips the whole chain, `then` included. A rejection or an answer that isn't an
  // array leaves the earlier paths as they were.
  useEffect(() => {
    if (!isWanted) return
    let isOver = false
    // Not every host has folders.
    api.recentFolders?.().then(
      (answer) => !isOver && Array.isArray(answer) && setPaths(answer),
      () => {},
    )
    // An answer that comes after unmounting, or after the list stopped being wanted, is dropped by
    // this flag, as the request itself can't be called back.
    return () => {
      isOver = true
    }
  }, [api, isWanted])
  // `paths` outlives the time in which it was wanted, so the check is repeated here. When the list
  // is wanted again, the earlier folders show at once until the new answer replaces them.
  return isWanted ? recentFolderEntries(paths, { scratch }) : []
}

function RecentFolders({ folders, onNavigate }: { folders: FolderEntry[]; onNavigate(): void }) {
  const api = useHost(({ api }) => api)
  // Navigation is announced before the host starts to open the folder, so it happens even if
  // opening then fails. The empty catch keeps a failure from surfacing as an unhandled rejection.
  function open(path: string) {
    onNavigate()
    void api.openFolder(path).catch(() => {})
  }
  // The name takes its direction from its own text, while the parent is a path and is kept left to
  // right in every language. A folder without a parent gets no second line.
  return (
    <PlainSection name="recent-folders" label={translate('sessions.recent_folders')}>
      <ul className={styles.rows}>
        {folders.map(({ path, name, parent }) => (
          <li key={path}>
            <PreferredStopButton
              className={`${rowStyles.row} ${rowStyles.stacked}`}
              title={plainPath(path)}
              onClick={() => open(path)}
              data-ring="inside"
            >
              <FolderIcon />
              <span className={`${rowStyles.label} cut`} dir="auto">
                {name}
              </span>
              {parent && (
                <span className={rowStyles.meta}>
                  <span className="cut" dir="ltr">
                    {parent}
                  </span>
                </span>
              )}
            </PreferredStopButton>
          </li>
        ))}
      </ul>
    </PlainSection>
  )
}
