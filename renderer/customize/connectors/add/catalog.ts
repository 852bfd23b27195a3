/** The services that one can connect by name, beside the connectors that there are. */
import type { McpServer } from '#core/engine/connectors.ts'
import { CONNECTOR_CATALOG, CONNECTOR_CATEGORIES, type CatalogConnector } from '#core/records/connectorCatalog.ts'
import { translateWithFallback } from '#renderer/foundation/texts/ownWords.ts'

export type CatalogFilter = 'all' | CatalogConnector['category']

/** Those that something belongs to. */
export const catalogFilters: readonly CatalogFilter[] = [
  'all',
  ...CONNECTOR_CATEGORIES.filter((one) => CONNECTOR_CATALOG.some(({ category }) => category === one)),
]

/**
 * The record's own summary stands in where the texts have none for this id.
 */
export const catalogSummary = ({ id, summary }: Pick<CatalogConnector, 'id' | 'summary'>): string =>
  translateWithFallback(`connectors.catalog.${id}`, summary)

/** `query` in small letters. */
export const findInCatalog = (filter: CatalogFilter, query: string): CatalogConnector[] =>
  CONNECTOR_CATALOG.filter((entry) => {
    // Without a list of tools, an entry is found by its other words alone.
    const { name, url, category, enabledTools = [] } = entry
    // Each text contains an empty query, so the filter alone decides then.
    const words = [name, url, category, catalogSummary(entry), ...enabledTools]
    return (filter === 'all' || category === filter) && words.some((text) => text.toLowerCase().includes(query))
  })

/**
 * The addresses must be equal to the letter; one more slash at the end finds nothing.
 */
export const catalogEntryOf = ({ url }: Pick<McpServer, 'url'>): CatalogConnector | undefined =>
  CONNECTOR_CATALOG.find((entry) => entry.url === url)

/** The connector to an entry's service, or the name that it would get. */
export function catalogServer(
  { id, url }: Pick<CatalogConnector, 'id' | 'url'>,
  servers: readonly McpServer[],
): { server: McpServer | null; name: string } {
  // The address decides, whatever the connector is called. One that runs a command never counts.
  const same = servers.filter((server) => server.url === url && !server.command)
  // Of several with this address, the one named like the entry goes first, then the first in the
  // list.
  const server = same.find(({ name }) => name === id) ?? same[0] ?? null
  if (server) return { server, name: server.name }
  const isTaken = (name: string) => servers.some((one) => one.name === name)
  const nameAt = (number: number) => [id, `${id}-official`][number] ?? `${id}-official-${number}`
  // With “x” and “x-official” taken, 0 and 1 are passed over and 2 gives “x-official-2”.
  let number = 0
  while (isTaken(nameAt(number))) number += 1
  return { server: null, name: nameAt(number) }
}
