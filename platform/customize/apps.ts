/** The apps that can be connected to an account. */
import type { AccountConnectorApp, AccountConnectorTool } from '#core/records/accountConnectors.ts'
import { CONNECTOR_CATALOG } from '#core/records/connectorCatalog.ts'

export interface App extends AccountConnectorApp {
  manifest: NonNullable<AccountConnectorApp['manifest']>
  /** Only the tools of its manifest are on. */
  isChosen?: boolean
}

const readScope = 'docs:read'
const accountScope = 'account:read'

/** What those without a sign-in offer. None of it changes anything. */
const toolsOf: Record<string, readonly (readonly [id: string, label: string, description: string])[]> = {
  context7: [
    ['resolve-library-id', 'Find a library', 'Finds the library that a name means.'],
    ['query-docs', 'Read documentation', 'Answers from the documentation of a library.'],
  ],
  exa: [
    ['web_search_exa', 'Search the web', 'Finds pages about a question.'],
    ['web_fetch_exa', 'Read pages', 'Reads what stands on pages of the web.'],
  ],
}

const reading = (id: string, label: string, description: string, scope: string): AccountConnectorTool => ({
  ...{ id, label, description },
  ...{ mutating: false, requiredScopes: [scope] },
})

const fromCatalog: readonly App[] = CONNECTOR_CATALOG.map((entry) => {
  const { id, name, summary, category, url, auth, enabledTools = [] } = entry
  const isOpen = auth === 'none'
  const scope = isOpen ? readScope : accountScope
  const tools = [...(toolsOf[id] ?? []), ...enabledTools.map((tool) => [tool, tool, ''] as const)]
  return {
    ...{ id, label: name, summary, category, status: 'available', installable: true },
    ...{ authentication: isOpen ? 'none' : 'oauth', connectionMethod: 'mcp', isChosen: enabledTools.length > 0 },
    manifest: {
      ...{ connectorId: id, kind: 'mcp', server: { url }, scopes: [scope] },
      tools: tools.map(([tool, label, about]) => reading(tool, label, about, scope)),
    },
    ...(!isOpen && {
      oauth: {
        ...{ configured: true, supported: true, pkce: true },
        ...{ grantType: 'authorization_code', providerId: id, scopes: [] },
      },
    }),
  }
})

const cartScope = 'catalog:read'

const cart: App = {
  ...{ id: 'shop-cart', label: 'Shopify carts', category: 'payments', status: 'available', installable: true },
  summary: 'Prepares a cart from the items you choose. You pay in the shop.',
  ...{ authentication: 'none', connectionMethod: 'service' },
  manifest: {
    ...{ connectorId: 'shop-cart', kind: 'service', scopes: [cartScope] },
    tools: [
      reading('prepare_cart', 'Prepare cart', 'Puts chosen items of a shop in a cart. Nothing is bought.', cartScope),
    ],
  },
}

/** Agents reach it through this platform alone: it is a part of that, or wants a key that they don't learn. */
export const isServedHere = ({ manifest, oauth }: App): boolean => !manifest.server || Boolean(oauth)

/** `shops`: the domain that the shops are below, where one is known. */
export const appsFor = (shops: string | null): readonly App[] => (shops ? [...fromCatalog, cart] : fromCatalog)
