/** The apps that a person's account is connected to, or could be. */
import { type ReactNode, useState } from 'react'
import type { OutsideAddresses } from '#core/records/application.ts'
import { McpRegistryButton } from '#renderer/customize/connectors/registry/McpRegistryButton.tsx'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { matchesEveryWord } from '#renderer/customize/shared/texts.ts'
import { ThingRow } from '#renderer/customize/shared/ThingRow.tsx'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { useAppInfo } from '#renderer/foundation/page/useAppInfo.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SegmentedControl } from '#renderer/kit/button/SegmentedControl.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { AccountConnectorState } from './AccountConnectorState.tsx'
import { ConnectorDialog } from './ConnectorDialog.tsx'
import {
  type AccountConnectorRow,
  accountRowKey,
  accountRowName,
  accountRowScopes,
  accountRowStateKey,
  accountRowSummary,
  accountRowTools,
  isOfCatalog,
} from './connectorRows.ts'
import styles from './account.module.css'
import { Coming, RefreshButton } from './parts.tsx'
import { type AccountConnectors, useAccountConnectors } from './useAccountConnectors.ts'

/**
 * The list, the chosen row and the busy state come from one hook, and the same `connectors` object
 * goes to the rows and to the dialog, so a press in either acts on shared state. Without a list,
 * `loading` decides between the placeholder and the warning with its retry. A list that is there
 * stays visible while a refresh runs.
 */
export function AccountConnectorsPage({ accountId }: { accountId: string }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  // While there is no app info, or it has no addresses, the empty object leaves all three
  // undefined, so the lines below must cope with each of them missing.
  const { web, shops, account } = useAppInfo(api)?.addresses ?? {}
  // Null when no web address is known or the host is not this computer; the header button and the
  // dialog both go by that. A failed opening is swallowed, so the press then has no visible
  // result.
  const openWeb =
    web && HOST_CAN.thisComputer ? () => void api.openExternal(connectorsPageOf(web)).catch(() => {}) : null
  // Where there is no application on the web, the platform's own page takes the answer of the service.
  const returnTo = HOST_CAN.thisComputer ? (!web && account) || null : location.origin
  // On this computer `returnTo` is the account address only when no web address is known, and null
  // otherwise, also when neither is known. On any other host it is the origin of the current page.
  const connectors = useAccountConnectors(api, accountId, returnTo)
  const { list, row, loading, busy, refresh } = connectors
  return (
    <div className={styles.page}>
      <CustomizePageHeader
        title={translate('customize.connectors')}
        subtitle={translate('account_connectors.intro')}
        action={
          <>
            {openWeb && (
              <Button variant="ghost" onClick={openWeb}>
                {translate('account_connectors.open_web')}
              </Button>
            )}
            <McpRegistryButton />
            <RefreshButton loading={loading} failed={!list && !loading} disabled={busy} onPress={refresh} />
          </>
        }
      />
      {!list && loading && <Coming height={48} count={3} />}
      {!list && !loading && (
        <Notice tone="warning" action={{ label: translate('action.try_again'), onPress: refresh }}>
          {translate('connectors.blocked')}
        </Notice>
      )}
      {list && <Rows {...{ connectors, shops }} />}
      {list && row && <ConnectorDialog {...{ api, accountId, connectors, list, row, shops, openWeb }} />}
    </div>
  )
}

/**
 * Slashes at the end are cut first, so an address that ends in one or several of them still gets
 * exactly one before the `#`.
 */
const connectorsPageOf = (web: string) => `${web.replace(/\/+$/, '')}/#/customize/connectors`

/**
 * Needs a loaded list: the `!` below holds because the page renders this only when `list` is
 * there. Search and filter are kept here, so they start afresh if the list goes away and comes
 * back.
 */
function Rows({ connectors, shops }: { connectors: AccountConnectors } & Pick<OutsideAddresses, 'shops'>) {
  const [search, setSearch] = useState('')
  const [filter, setFilter] = useState('all')
  // A row must pass all three tests. The cart is dropped while no shops are known, even if it is
  // connected. 'all' lets every remaining row through, while 'saved' asks for a connection, so an
  // app that is merely on offer disappears.
  const rows = connectors.list!.rows.filter(
    (row) =>
      // Whoever knows no shops can't tell whether a cart is one.
      (shops || row.app.id !== 'shop-cart') &&
      (filter === 'all' || row.connection) &&
      matchesEveryWord(search, wordsOf(row)),
  )
  // Search and filter stay above an empty result, so the person can widen it again from the same
  // place.
  return (
    <>
      <div className={styles.sift}>
        <SearchField
          label={translate('account_connectors.search')}
          placeholder={translate('account_connectors.search')}
          value={search}
          onValueChange={setSearch}
        />
        <SegmentedControl
          aria-label={translate('account_connectors.filter')}
          value={filter}
          onValueChange={setFilter}
          options={[
            { value: 'all', label: translate('sessions.filter.all') },
            { value: 'saved', label: translate('editor.saved') },
          ]}
        />
      </div>
      {rows.length === 0 && <p role="status">{translate('account_connectors.empty')}</p>}
      <ul>
        {rows.map((row) => (
          <ConnectorRow key={accountRowKey(row)} row={row} onOpen={() => connectors.open(row)} />
        ))}
      </ul>
    </>
  )
}

/**
 * The translated state is among the words, so typing what the status line says finds the row in
 * the language now shown.
 */
function wordsOf(row: AccountConnectorRow): string[] {
  const { app } = row
  // Each tool adds three words to search in; a missing description becomes an empty string, which
  // keeps the list to strings only.
  const tools = accountRowTools(row).flatMap(({ id, label, description = '' }) => [id, label, description])
  const state = translate(accountRowStateKey(row))
  return [accountRowName(row), app.id, app.category, accountRowSummary(row), state, ...tools, ...accountRowScopes(row)]
}

/**
 * A brand key is looked up only for rows that `isOfCatalog` accepts. Any other row passes
 * undefined, and its mark has just the name and the kind to go by.
 */
function ConnectorRow({ row, onOpen }: { row: AccountConnectorRow; onOpen(): void }) {
  const name = accountRowName(row)
  return (
    <ThingRow
      data-account-connector={accountRowKey(row)}
      mark={
        <BrandMark
          name={name}
          kind="connector"
          service={isOfCatalog(row) ? brandKeyFor(row.app.id, row.app.label) : undefined}
        />
      }
      name={name}
      line={accountRowSummary(row)}
      status={
        <span className={styles.state}>
          <AccountConnectorState row={row} />
          <ChevronRightIcon size={12} />
        </span>
      }
      onOpen={onOpen}
    />
  )
}
