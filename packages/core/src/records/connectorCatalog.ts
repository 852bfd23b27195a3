/**
 * The services that can be connected without knowing their address. Each one's is stated in a package that its maker
 * publishes; one that isn't has no line here. Host and pages recognise a connector by it, letter by letter.
 */
export const CONNECTOR_CATEGORIES = ['dev', 'cloud', 'data', 'productivity', 'payments', 'docs'] as const
export type ConnectorCategory = (typeof CONNECTOR_CATEGORIES)[number]

export interface CatalogConnector {
  id: string
  name: string
  url: string
  /** 'sign-in': in the browser, at the service itself. */
  auth: 'sign-in' | 'none'
  category: ConnectorCategory
  /** For the model, and for pages without words of their own about it. */
  summary: string
  /** Only these of its tools are switched on. */
  enabledTools?: readonly string[]
}

export const CONNECTOR_CATALOG: readonly CatalogConnector[] = [
  {
    id: 'stripe',
    name: 'Stripe',
    url: 'https://mcp.stripe.com',
    auth: 'sign-in',
    category: 'payments',
    summary: 'Read Stripe account data, invoices and payment records.',
    enabledTools: [
      'get_stripe_account_info',
      'search_stripe_documentation',
      'stripe_api_search',
      'stripe_api_details',
      'stripe_api_read',
    ],
  },
  {
    id: 'sentry',
    name: 'Sentry',
    url: 'https://mcp.sentry.dev/mcp',
    auth: 'sign-in',
    category: 'data',
    summary: 'Look into errors and performance problems in your projects.',
  },
  {
    id: 'context7',
    name: 'Context7',
    url: 'https://mcp.context7.com/mcp',
    auth: 'none',
    category: 'docs',
    summary: 'Fetch version-accurate library documentation and code examples.',
  },
  {
    id: 'exa',
    name: 'Exa',
    url: 'https://mcp.exa.ai/mcp',
    auth: 'none',
    category: 'docs',
    summary: 'Search web pages and technical references through Exa.',
  },
]
