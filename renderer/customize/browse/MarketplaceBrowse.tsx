/** All that the catalogs offer, in place of what is installed. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginFlowResult } from '#renderer/apps/plugins/flows.ts'
import { defaultMarketplaceRemoved } from '#renderer/apps/plugins/removedMarketplaces.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { BrowseFilters } from './BrowseFilters.tsx'
import { BrowseSkeleton } from './BrowseSkeleton.tsx'
import styles from './browse.module.css'
import { CandidatePage } from './CandidatePage.tsx'
import type { Shelf } from './CandidateParts.tsx'
import { CandidateRow } from './CandidateRow.tsx'
import { CatalogsFoot } from './CatalogsFoot.tsx'
import { type MarketplaceCandidate, mergeMarketplaceCandidates } from './candidates.ts'
import { NetworkApproval } from './NetworkApproval.tsx'
import {
  BROWSE_TABS,
  browseCandidates,
  countCandidateCategories,
  filterCandidatesByTab,
  isOfTab,
  type Sifting,
} from './sift.ts'
import { useBrowseKeys } from './useBrowseKeys.ts'
import { useCandidateActions } from './useCandidateActions.ts'
import { useMarketplaces } from './useMarketplaces.ts'

/**
 * The actions are left out because this component makes them itself and adds them to the shelf for
 * its rows and the page.
 */
export interface MarketplaceBrowseProps extends Omit<Shelf, 'actions'> {
  api: HostApi
  /** What the person looks for. */
  query: string
  /**
   * The query belongs to the caller; resetting the filters can only ask for it to be emptied.
   */
  onClearQuery(): void
  onInstalled(plugin: string, result: PluginFlowResult, outcome: string | null): void
  onUpdated(plugin: string, result: PluginFlowResult): void
}

type Choices = Omit<Sifting, 'query'>
/**
 * The starting choices. Nothing here is hidden by a tab or a category.
 */
const everything: Choices = { tab: 'all', category: null, sort: 'recommended' }

export function MarketplaceBrowse(props: MarketplaceBrowseProps): ReactNode {
  useLocale()
  const { api, query, onClearQuery, onInstalled, onUpdated, ...shelfProps } = props
  // Either the list of catalogs or one of the words "loading" and "failed", hence the checks for a
  // string below.
  const { marketplaces, reload, restore } = useMarketplaces(api)
  const actions = useCandidateActions({ api, reload, onInstalled, onUpdated })
  const shelf = { ...shelfProps, actions }
  const [choices, setChoices] = useState(everything)
  // Keeps the key and not the entry, so that after a reload the page shows the offer as newly
  // read. The query is kept beside it to notice a new search. Setting this to null then, instead
  // of merely hiding the page, means that going back to the old query doesn't reopen the offer.
  const [opened, setOpened] = useState<{ key: string; query: string } | null>(null)
  // Whoever looks for something else wants to see the list again, and goes on typing.
  if (opened && opened.query !== query) setOpened(null)
  const list = useRef<HTMLUListElement>(null)

  const catalogs = typeof marketplaces === 'string' ? [] : marketplaces
  const entries = mergeMarketplaceCandidates(catalogs)
  // If a reload no longer brings the opened offer, nothing is found and the list is shown again.
  const entry = entries.find(({ key }) => key === opened?.key)
  const returnsTo = useReturn(list, entry?.key ?? null)
  // The key is noted before the page closes, since the effect in useReturn reads it as soon as the
  // list is back. A new search closes the page without passing here, so the focus stays in the
  // search field.
  const close = () => {
    returnsTo(entry?.key ?? null)
    setOpened(null)
  }
  // The way back is handed over only while a page is open; in the list there is nothing to close.
  useBrowseKeys(list, entry ? close : null)

  // Put into both views below, because an installation can be started from a row as well as from
  // the page.
  const approval = <NetworkApproval api={api} approval={actions.approval} onEnd={actions.endApproval} />
  if (entry) {
    return (
      <>
        <CandidatePage key={entry.key} api={api} entry={entry} shelf={shelf} onBack={close} />
        {approval}
      </>
    )
  }

  // The sifting may differ from the choices: a tab or category without offers is set aside for
  // this render, but it stays in the state and applies again once it has some.
  const { sifting, tabs, categories } = sift(entries, { ...choices, query })
  const shown = browseCandidates(entries, sifting)
  // The order doesn't count, as sorting hides nothing.
  const isSifted = sifting.tab !== 'all' || sifting.category !== null || query.trim() !== ''
  return (
    <div className={styles.browse} data-browse="">
      <p className={styles.remark}>{translate('plugins.installs_off')}</p>
      {entries.length > 1 && (
        <BrowseFilters
          {...{ sifting, tabs, categories }}
          onChange={(change) => setChoices({ ...choices, ...change })}
        />
      )}
      {marketplaces === 'loading' && <BrowseSkeleton />}
      {marketplaces === 'failed' && (
        <Notice
          tone="error"
          announce={false}
          action={{ label: translate('action.try_again'), onPress: reload }}
          title={translate('plugins.catalog.blocked')}
        />
      )}
      {typeof marketplaces !== 'string' && shown.length === 0 && (
        <div role="status" className={styles.empty}>
          <p>{translate(catalogs.length > 0 ? 'plugins.no_matches' : 'plugins.catalog.none')}</p>
          {catalogs.length > 0 && isSifted && (
            <Button
              variant="ghost"
              onClick={() => {
                // Tab and category go back to the start, while the chosen order stays.
                setChoices({ ...choices, tab: 'all', category: null })
                onClearQuery()
              }}
            >
              {translate('sessions.reset_filters')}
            </Button>
          )}
          {catalogs.length === 0 &&
            (defaultMarketplaceRemoved() ? (
              <Button onClick={restore}>{translate('plugins.catalog.restore')}</Button>
            ) : (
              <Button onClick={reload}>{translate('action.try_again')}</Button>
            ))}
        </div>
      )}
      <ul ref={list} aria-label={translate('plugins.browse')}>
        {shown.map((one) => (
          <CandidateRow key={one.key} entry={one} shelf={shelf} onOpen={() => setOpened({ key: one.key, query })} />
        ))}
      </ul>
      <CatalogsFoot api={api} catalogs={catalogs} onChanged={reload} />
      {approval}
    </div>
  )
}

/** What there is to choose from. A choice that shows nothing any more counts as none. */
function sift(entries: readonly MarketplaceCandidate[], wanted: Sifting) {
  const { query } = wanted
  // Judged without the query, so tabs don't come and go while somebody types. "all" stays even
  // when there are no offers.
  const tabs = BROWSE_TABS.filter((id) => id === 'all' || entries.some((entry) => isOfTab(entry, id)))
  const tab = tabs.includes(wanted.tab) ? wanted.tab : 'all'
  // Counted within the tab that really applies and under the current query. If "documents" was
  // chosen and the query leaves no such offer, the next line falls back to no category instead of
  // an empty list.
  const categories = countCandidateCategories(filterCandidatesByTab(entries, tab, query))
  const category = categories.some(({ id }) => id === wanted.category) ? wanted.category : null
  return {
    sifting: { ...wanted, tab, category },
    tabs: tabs.map((id) => ({ id, count: filterCandidatesByTab(entries, id, query).length })),
    categories,
  }
}

/** Back in the list, one goes on at the row that one had opened. */
function useReturn(list: React.RefObject<HTMLElement | null>, open: string | null) {
  // A ref, because noting the key must not cause a render; it is null when there is no row to
  // return to.
  const left = useRef<string | null>(null)
  useEffect(() => {
    // Nothing to do while a page is open, nor when the list appears without anybody having come
    // back from an offer.
    if (open || !left.current) return
    // Escaped, since a quote or backslash in a key would otherwise break the selector.
    const row = list.current?.querySelector(`[data-candidate="${CSS.escape(left.current)}"]`)
    // Forgotten at once, so one return moves the focus once, even if the row is no longer in the
    // list.
    left.current = null
    row?.scrollIntoView({ block: 'center' })
    // The row was just scrolled to the middle; a plain focus call could make the browser scroll
    // again.
    row?.querySelector('button')?.focus({ preventScroll: true })
  }, [list, open])
  // This merely notes the key. The effect above acts on it after the render in which open has
  // become null.
  return (key: string | null) => {
    left.current = key
  }
}
