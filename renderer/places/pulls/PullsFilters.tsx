/** What one looks for, whose, in which order, and how it stands. */
import type { ReactNode, Ref } from 'react'
import { useStore } from 'zustand'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { SortIcon } from '#renderer/kit/icons/icons.ts'
import { classes } from '#renderer/kit/styled/classes.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import type { PullsPage } from './pageState.ts'
import styles from './pulls.module.css'
import { checkFilter, checkFilterIds, type PullsSort, pullsSorts, type ShownPulls } from './shown.ts'

/**
 * `shown` is the result of the filters and `page` is where they are changed: each control writes
 * to the page's store, from which the next `shown` is worked out.
 */
interface FiltersProps {
  page: PullsPage
  shown: ShownPulls
  search: Ref<HTMLInputElement>
}

const withCount = (label: string, count: number) => (
  <>
    {label}
    <span className={styles.count}>{formatNumber(count)}</span>
  </>
)

export function PullsFilters({ page, shown, search }: FiltersProps): ReactNode {
  // Read from the store and not from `shown`, which is worked out from deferred values: the field
  // has to show each letter as it is typed, even while the list lags behind.
  const query = useStore(page.store, ({ query }) => query)
  const label = translate('nav.search')
  // Search, sorting and the status strip need at least one pull request. The account switch needs
  // two groups, since with a single one "all" would be the same choice twice.
  return (
    <>
      <div className={styles.sift}>
        {shown.total > 0 && (
          <SearchField
            ref={search}
            className={styles.search}
            label={label}
            placeholder={label}
            value={query}
            onValueChange={(query) => page.store.setState({ query })}
          />
        )}
        {shown.accounts.length > 1 && <Accounts page={page} shown={shown} />}
        {shown.total > 0 && <Sorting page={page} />}
      </div>
      {shown.total > 0 && <StatusStrip page={page} shown={shown} />}
    </>
  )
}

function Accounts({ page, shown: { accounts, account, total } }: Omit<FiltersProps, 'search'>) {
  // A group whose account is null holds the local folders and gets a translated label. The choice
  // is stored by id, so the label can change freely.
  const groups = accounts.map(({ id, account, pullCount }) => ({
    value: id,
    label: withCount(account ?? translate('pulls.local_folders'), pullCount),
  }))
  return (
    <SegmentedControl
      className={styles.accounts}
      aria-label={translate('pulls.account_all')}
      value={account}
      options={[{ value: 'all', label: withCount(translate('pulls.account_all'), total) }, ...groups]}
      onValueChange={(account) => page.store.setState({ account })}
    />
  )
}

function Sorting({ page }: { page: PullsPage }) {
  const sort = useStore(page.store, ({ sort }) => sort)
  const label = translate('pulls.sort')
  // The text key is built from the value, so a new entry in pullsSorts needs a text of its own
  // under "pulls.sort.".
  const chosen = translate(`pulls.sort.${sort}`)
  return (
    <div className={styles.sort}>
      <OptionMenu
        label={label}
        trigger={
          <Button variant="ghost" icon={<SortIcon size={14} />} aria-label={`${label}: ${chosen}`}>
            {chosen}
          </Button>
        }
        groups={[
          {
            value: sort,
            options: pullsSorts.map((value) => ({ value, label: translate(`pulls.sort.${value}`) })),
            // The menu hands back a plain string; the cast holds because the options are made from
            // pullsSorts alone.
            onChange: (sort) => page.store.setState({ sort: sort as PullsSort }),
          },
        ]}
      />
    </div>
  )
}

function StatusStrip({ page, shown: { check, counts, viewer } }: Omit<FiltersProps, 'search'>) {
  // Personal filters are about the signed-in viewer, so without one they are left out instead of
  // standing there with a count that means nothing.
  const ids = checkFilterIds.filter((id) => viewer !== null || !checkFilter(id).isPersonal)
  // Pressing the active tab again goes back to "all". A tab with count 0 is marked empty unless it
  // is the active one, so the person still sees which filter has emptied the list.
  return (
    <fieldset className={styles.strip} aria-label={translate('pulls.title')}>
      {ids.map((id) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === check}
          data-ring="inside"
          className={classes.tab}
          data-tone={counts[id] > 0 ? checkFilter(id).tone : undefined}
          data-empty={counts[id] === 0 && id !== check ? '' : undefined}
          onClick={() => page.store.setState({ check: id === check ? 'all' : id })}
        >
          {withCount(translate(checkFilter(id).label), counts[id])}
        </button>
      ))}
    </fieldset>
  )
}
