/** What the public registry says of tool servers, as setups that can be used here. */
import { CONNECTOR_CATALOG, type CatalogConnector } from '#core/records/connectorCatalog.ts'
import type { RegistryConfig, RegistryEntry } from '#core/records/mcpRegistry.ts'

/** Names there have slashes, and can be long. No path of the Engine may hold two full stops in a row. */
export const registryServerName = (name: string): string =>
  name
    .replace(/[^\w.-]/g, '-')
    .replace(/\.{2,}/g, '.')
    .slice(-64)
    .replace(/^[^A-Za-z0-9_]+/, '') || 'mcp'

const plain = (url: string) => (URL.parse(url)?.href ?? url).replace(/\/$/, '')

export interface RegistrySetup {
  name: string
  /** What this application knows of the same service. */
  preset: CatalogConnector | undefined
  /** As other programs read it, too. */
  json: string
}

export function registryPortableJson(entry: string, config: RegistryConfig): RegistrySetup {
  const name = registryServerName(entry)
  const preset = 'url' in config ? CONNECTOR_CATALOG.find(({ url }) => plain(url) === plain(config.url)) : undefined
  const tools = preset?.enabledTools?.length ? { tools: preset.enabledTools } : {}
  return { name, preset, json: JSON.stringify({ mcpServers: { [name]: { ...config, ...tools } } }, null, 2) }
}

/** One entry a name, at its first place and with what was heard of it last. */
export const joinEntries = (all: readonly RegistryEntry[]): RegistryEntry[] => [
  ...new Map(all.map((entry) => [entry.name, entry])).values(),
]

/** Where the registry itself tells of an entry. */
export const recordAddress = (registry: string, { name, version }: RegistryEntry): string =>
  `${registry.replace(/\/+$/, '')}/v0.1/servers/${encodeURIComponent(name)}/versions/${encodeURIComponent(version)}`
