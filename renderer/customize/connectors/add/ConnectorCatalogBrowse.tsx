/** Services that one can connect with a press. */
import { type ReactNode, useEffect, useId, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { CONNECTOR_CATALOG, type CatalogConnector } from '#core/records/connectorCatalog.ts'
import type { ConnectorsView } from '#renderer/apps/connectors/view.ts'
import { ConnectorStatusCell } from '#renderer/customize/connectors/detail/ConnectorStatusCell.tsx'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { takeAskConnect, useAskConnect } from '#renderer/foundation/state/shared/customize.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ToggleGroup, ToggleGroupItem } from '#renderer/kit/button/toggleParts.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import styles from './add.module.css'
import { type CatalogFilter, catalogFilters, catalogServer, catalogSummary, findInCatalog } from './catalog.ts'
import { isUnderWay } from './signInFlows.ts'
import { SignInNote } from './SignInNote.tsx'
import type { ConnectorSignIn } from './useConnectorSignIn.ts'

interface ConnectorCatalogBrowseProps {
  api: HostApi
  value: ConnectorsView
  flows: ConnectorSignIn
  /** In small letters. */
  query: string
  /** Shows a connector that is there. */
  onManage(name: string): void
}

/**
 * Lists the offers that fit both the chosen category and the query, and serves an ask that came
 * from elsewhere. The filter is kept here, while the query comes from the caller. How each offer
 * stands is worked out in each render from the connectors and the flows, so nothing here has to be
 * brought up to date after connecting.
 */
export function ConnectorCatalogBrowse(props: ConnectorCatalogBrowseProps): ReactNode {
  useLocale()
  const [filter, setFilter] = useState<CatalogFilter>('all')
  const entries = findInCatalog(filter, props.query)
  // Apart from the filter and the query: a service that is asked for needn't be among the offers
  // shown.
  useAskedConnector(props)
  return (
    <section className={styles.browse} aria-label={translate('connectors.browse.title')}>
      <h2>{translate('connectors.browse.title')}</h2>
      <p>{translate('connectors.browse.line')}</p>
      <ToggleGroup
        className={styles.filters}
        aria-label={translate('connectors.category')}
        value={[filter]}
        deselectable={false}
        onValueChange={([next]) => next && setFilter(next as CatalogFilter)}
      >
        {catalogFilters.map((one) => (
          <ToggleGroupItem key={one} value={one}>
            {translate(`connectors.category.${one}`)}
          </ToggleGroupItem>
        ))}
      </ToggleGroup>
      {entries.length === 0 && <p role="status">{translate('connectors.catalog_empty')}</p>}
      <ul className={styles.offers}>
        {entries.map((entry) => (
          <Offer key={entry.id} entry={entry} {...props} />
        ))}
      </ul>
    </section>
  )
}

/** An agent has asked for a service by its id. */
function useAskedConnector({ value, flows, onManage }: ConnectorCatalogBrowseProps) {
  const asked = useAskConnect()
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is asked once
  useEffect(() => {
    // Taking the ask comes before anything else, and the effect goes on only if what it took is
    // what this render saw. An ask that has been taken elsewhere therefore starts nothing here.
    if (!asked || takeAskConnect() !== asked) return
    // An id that the catalog doesn't have is let go without a word, though its ask is taken.
    const entry = CONNECTOR_CATALOG.find(({ id }) => id === asked)
    if (!entry) return
    const { server, name } = catalogServer(entry, value.servers)
    // A service that has its connector is shown and not connected again. Otherwise connecting
    // begins only while no other is under way, the same rule that disables the button of an offer.
    if (server) onManage(name)
    else if (!flows.pending) void flows.connect(name, entry.url)
  }, [asked])
}

/**
 * One service with one action, chosen in this order: give up while connecting, show the tools
 * where there is a connector, else connect. Connecting has to be asked first, because a new
 * connector is added before its sign-in and so may be in the list already.
 */
function Offer({ api, entry, value, flows, onManage }: ConnectorCatalogBrowseProps & { entry: CatalogConnector }) {
  const nameId = useId()
  const { id, name: title, url, auth, enabledTools } = entry
  // Flows are kept by the connector's name and not by the catalog's id. If the service's address
  // belongs to a connector called “mine”, its flow is looked up, begun and given up as “mine”.
  const { server, name } = catalogServer(entry, value.servers)
  const flow = flows.flows.get(name)
  // A failed flow isn't under way, so the ordinary button is back while the note below still tells
  // the problem.
  const isConnecting = isUnderWay(flow)
  // The buttons read the same in each row, so each is described by its service's title.
  const small = { variant: 'ghost', 'data-size': 'compact', 'aria-describedby': nameId } as const
  return (
    <li data-connector-offer={id}>
      <BrandMark name={title} kind="connector" service={brandKeyFor(id, title)} />
      <h3>
        <span className="cut" id={nameId} title={url}>
          {title}
        </span>
        {!isConnecting && server && <ConnectorStatusCell server={server} live={value.live[server.name]} />}
        {!isConnecting && !server && auth === 'sign-in' && <small>{translate('connectors.catalog_sign_in')}</small>}
      </h3>
      {isConnecting ? (
        <Button {...small} onClick={() => flows.cancel(name)}>
          {translate('action.cancel')}
        </Button>
      ) : server ? (
        <Button
          {...small}
          aria-label={translate('connectors.show_tools_for', { name: title })}
          onClick={() => onManage(name)}
        >
          {translate('connectors.action.tools')}
        </Button>
      ) : (
        <Button {...small} disabled={flows.pending} onClick={() => void flows.connect(name, url)}>
          {translate('connectors.browse.connect')}
        </Button>
      )}
      <div className={styles.about}>
        {flow ? <SignInNote api={api} flow={flow} /> : <p>{catalogSummary(entry)}</p>}
        {!server && enabledTools && <OnlyTools tools={enabledTools} />}
      </div>
    </li>
  )
}

/** What will be on, where not all of it is. */
function OnlyTools({ tools }: { tools: readonly string[] }) {
  // Shown only before the connector is there. The same list is what connecting sends as the tools
  // to enable.
  const count = translatePlural('connectors.tool_count', tools.length)
  return (
    <details>
      <summary>
        {translate('common.pair', { a: count, b: translate('connectors.level.ask') })}
        <ChevronDownIcon size={12} />
      </summary>
      <ul>
        {tools.map((tool) => (
          <li key={tool}>
            <code>{tool}</code>
          </li>
        ))}
      </ul>
    </details>
  )
}
