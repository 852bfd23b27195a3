/** The apps and tools that the agent reaches through servers of their own: what there is, and ways to more. */
import { type ReactNode, useMemo, useState } from 'react'
import { type Connectors, useConnectors } from '#renderer/apps/connectors/useConnectors.ts'
import type { ConnectorsView } from '#renderer/apps/connectors/view.ts'
import { humanizeIdentifier } from '#renderer/apps/records/identifier.ts'
import { AddConnectorDialog, type AddedConnector } from '#renderer/customize/connectors/add/AddConnectorDialog.tsx'
import { ConnectorCatalogBrowse } from '#renderer/customize/connectors/add/ConnectorCatalogBrowse.tsx'
import {
  type ConnectorSignIn,
  useConnectorSignIn,
  useOvertakenSignIns,
} from '#renderer/customize/connectors/add/useConnectorSignIn.ts'
import { ConnectorDetail } from '#renderer/customize/connectors/detail/ConnectorDetail.tsx'
import { createConnectorDeeds } from '#renderer/customize/connectors/detail/deeds.ts'
import { ImportConnectorsDialog } from '#renderer/customize/connectors/external/ImportConnectorsDialog.tsx'
import { McpRegistryButton } from '#renderer/customize/connectors/registry/McpRegistryButton.tsx'
import { useWaitingTokens } from '#renderer/customize/connectors/settings/token.ts'
import { CustomizePageHeader } from '#renderer/customize/place/CustomizePageHeader.tsx'
import { ListSection } from '#renderer/customize/shared/ListSection.tsx'
import { activeComposer, focusComposerAfterAction } from '#renderer/foundation/kept/composer.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  clearConnectorIntent,
  focusConnector,
  selectPlugin,
  useConnectorFocus,
} from '#renderer/foundation/state/shared/customize.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { closeCustomize, openCustomize } from '#renderer/shell/stores/customize.ts'
import { AddConnectorMenu } from './AddConnectorMenu.tsx'
import { ConnectorRow } from './ConnectorRow.tsx'
import { findConnectors } from './found.ts'
import styles from './page.module.css'
import { useImportRequest } from './useImportRequest.ts'

/**
 * Holds what the whole page shares: the search, the open dialog and the sign-ins under way. The
 * list and the catalog get the same `query` and `flows`, so one search narrows both and a sign-in
 * begun in one is known to the other. Until there is a `value`, only the header with the registry
 * button and a notice or placeholder are shown.
 */
export function ConnectorsPage(): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  const workspace = useHost(({ state }) => state.workspace)
  // Any engine state other than 'ready' counts. It holds back the warning about blocked
  // connectors, since a list that can't be read is to be expected then.
  const isRestarting = useHost(({ state }) => state.engine.state !== 'ready')
  const toasts = useToastManager()
  const connectors = useConnectors(api, workspace)
  const { value, blocked, refresh } = connectors
  // Made before `useOvertakenSignIns`, which compares these flows with the servers now listed.
  const flows = useConnectorSignIn(api, () => void refresh(false))
  useOvertakenSignIns(flows, value?.servers)
  const [search, setSearch] = useState('')
  // One value for both dialogs, so they can't be open at once.
  const [dialog, setDialog] = useState<'hand' | 'import' | null>(null)
  // A request from elsewhere opens the same dialog as the menu does.
  useImportRequest(() => setDialog('import'))
  // `findConnectors` compares with lowercased names, so the query has to be in small letters too:
  // "  Mail " becomes "mail". Blanks alone become an empty query, which finds all.
  const query = search.trim().toLowerCase()

  // The search is emptied first, because a row that it filters out isn't rendered and couldn't be
  // seen to open.
  function show(name: string) {
    setSearch('')
    focusConnector(name)
  }

  // Like `show`, but moves the keyboard focus to the row as well.
  function manage(name: string) {
    show(name)
    // The row may only come into the document with the render that `show` causes, so the focus
    // waits for the next frame. The first button inside the row is the one that opens it.
    // `CSS.escape` keeps quotes or brackets in a name from breaking the selector.
    requestAnimationFrame(() =>
      document.querySelector<HTMLElement>(`[data-connector="${CSS.escape(name)}"] button`)?.focus(),
    )
  }

  // The dialog is closed and the row opened before anything is fetched, so the person sees where
  // the new connector belongs while the rest goes on.
  function added({ name, url, hasToken }: AddedConnector) {
    setDialog(null)
    show(name)
    toasts.add({ title: translateLive('connectors.added', { name: humanizeIdentifier(name) }) })
    // A server with an address and no token goes straight to its sign-in, unless another sign-in
    // is pending. Otherwise the list is read again: with a token by `refresh(false)`, without one
    // by passing the name. A server started by a command has no address and so takes the last way.
    if (url && !hasToken && !flows.pending) void flows.connect(name, url)
    else void refresh(hasToken ? false : name)
  }

  return (
    <div className={styles.page}>
      <CustomizePageHeader
        title={translate('customize.connectors')}
        subtitle={translate('customize.connectors.subtitle')}
        action={
          <>
            <McpRegistryButton onImported={value ? () => void refresh(false) : undefined} />
            {value && <AddConnectorMenu onHand={() => setDialog('hand')} onImport={() => setDialog('import')} />}
          </>
        }
      />
      {blocked && !isRestarting && <Notice tone="warning">{translate('connectors.blocked')}</Notice>}
      {!value && !blocked && <Loading />}
      {value && (
        <>
          <SearchField
            className={styles.search}
            label={translate('connectors.search')}
            placeholder={translate('connectors.search')}
            value={search}
            onValueChange={setSearch}
          />
          <YourConnectors {...{ connectors, value, flows, query }} onClear={() => setSearch('')} />
          <ConnectorCatalogBrowse {...{ api, value, flows, query }} onManage={manage} />
        </>
      )}
      {dialog === 'hand' && (
        <AddConnectorDialog
          api={api}
          onAdded={added}
          onChanged={(name) => void refresh(name)}
          onClose={() => setDialog(null)}
        />
      )}
      {dialog === 'import' && (
        <ImportConnectorsDialog
          api={api}
          onClose={() => setDialog(null)}
          onChanged={() => void refresh(false)}
          onOpen={(name) => {
            // The dialog goes first and `show` empties the search, so neither hides the row that
            // is to open.
            setDialog(null)
            show(name)
            void refresh(name)
          }}
        />
      )}
    </div>
  )
}

/**
 * Stands in only while there is neither a list nor a failure to read one. The label speaks for the
 * placeholders, which say nothing themselves.
 */
const Loading = () => (
  <div role="status" aria-busy aria-label={translate('connectors.loading')} className={styles.loading}>
    <Skeleton height={52} delay={150} />
    <Skeleton height={52} delay={150} />
    <Skeleton height={52} delay={150} />
  </div>
)

/**
 * `value` is passed beside `connectors` because the page has already made sure that it isn't null.
 */
interface YourConnectorsProps {
  connectors: Connectors
  value: ConnectorsView
  flows: ConnectorSignIn
  query: string
  onClear(): void
}

/**
 * Lists the connectors that are set up and joins to each what is known from elsewhere: its tools,
 * its live state and whether a token waits. It is rendered only once there is a `value`.
 */
function YourConnectors({ connectors, value, flows, query, onClear }: YourConnectorsProps) {
  const api = useHost(({ api }) => api)
  const toasts = useToastManager()
  const { refresh, setLive } = connectors
  // Kept over renders, so that typing in the search doesn't make new deeds each time.
  const deeds = useMemo(() => createConnectorDeeds({ api, toasts, refresh, setLive }), [api, toasts, refresh, setLive])
  // `focus` is a single name, so at most one row is open. Opening another closes the first, and
  // null closes all.
  const { focus, intent } = useConnectorFocus()
  const waitingTokens = useWaitingTokens()
  // Stands below the hooks, which have to run in the same order on every render. Having no servers
  // at all gets its own words, different from a search that finds none.
  if (value.servers.length === 0) return <p className={styles.remark}>{translate('connectors.empty')}</p>

  const found = findConnectors(value, query)
  return (
    <ListSection title={translate('connectors.configured')} count={found.length}>
      {found.length === 0 && (
        <p role="status" className={styles.remark}>
          {translate('connectors.search_empty')}
          <Button variant="ghost" data-size="compact" onClick={onClear}>
            {translate('ui.search.clear')}
          </Button>
        </p>
      )}
      <ul>
        {found.map(({ server, tool }) => {
          const { name } = server
          // Left undefined when nobody knows the tools. The row's count keeps that difference,
          // while the detail below gets an empty list.
          const tools = value.tools[name]
          const known = value.live[name]
          // Without a known live state nothing is made up, not even for a waiting token. Otherwise
          // a copy is extended, and the shared `value` stays untouched.
          const live = known && { ...known, awaitsEngine: waitingTokens.includes(name) }
          return (
            <ConnectorRow
              key={name}
              {...{ server, live }}
              count={tools?.length}
              matchedTool={tool}
              open={focus === name}
              onToggleOpen={() => focusConnector(focus === name ? null : name)}
              onSwitch={(enabled) => deeds.setEnabled(server, enabled)}
              onReconnect={() => deeds.reconnect(server, live)}
            >
              <ConnectorDetail
                {...{ api, server, live, flows, deeds }}
                revision={value.revision}
                tools={tools ?? []}
                matchingQuery={tool === null ? '' : query}
                intent={intent}
                onIntentHandled={clearConnectorIntent}
                onChanged={(changed) => void refresh(changed)}
                onRemoved={() => focusConnector(null)}
                onOpenPlugin={openPlugin}
                onUseTool={activeComposer() ? beginMessage : undefined}
              />
            </ConnectorRow>
          )
        })}
      </ul>
    </ListSection>
  )
}

/**
 * The plugin is selected before its section opens, so that the section finds the choice already
 * made.
 */
function openPlugin(plugin: string) {
  selectPlugin(plugin)
  openCustomize('plugins')
}

/** The person writes on after these words. */
function beginMessage(tool: string) {
  // Focus isn't given back on closing, because it is to end up in the composer. The words go in
  // first and the focus follows.
  closeCustomize({ restoreFocus: false })
  activeComposer()?.insert(translate('connectors.tool_draft', { tool }))
  focusComposerAfterAction()
}
