/**
 * The services that have a name here. Those with an address can be connected without knowing it: each one's is stated in a
 * package that its maker publishes, and host and pages recognise a connector by it, letter by letter. The others can only be
 * allowed or forbidden.
 */
export const CONNECTOR_CATEGORIES = ['dev', 'cloud', 'data', 'productivity', 'payments', 'docs'] as const
/**
 * The union of the strings in the array above. It depends on `as const` there; without it this
 * would be plain `string`, and a misspelt category in the list below would compile.
 */
export type ConnectorCategory = (typeof CONNECTOR_CATEGORIES)[number]

/**
 * An entry with no more than this is a name only: it stays out of `CONNECTOR_CATALOG`, and so
 * `connect_connector` can't be asked for it.
 */
export interface NamedConnector {
  /**
   * For entries with an address this is also the value that a model passes to `connect_connector`,
   * so a new id changes that tool's schema. The types don't catch an id that is used twice.
   */
  id: string
  /**
   * Not to be derived from the id: `calcom` is shown as Cal.com, `shop` as Shop by Shopify.
   */
  name: string
  category: ConnectorCategory
  /** For the model, and for pages without words of their own about it. */
  summary: string
}

/**
 * Both `url` and `auth` are required, so an entry can't have an address without also saying
 * whether it needs a sign-in.
 */
export interface CatalogConnector extends NamedConnector {
  /**
   * The path counts as part of it: Sentry, Context7 and Exa end in `/mcp`, Stripe has no path at
   * all. Since connectors are recognised by the exact string, even an added slash at the end would
   * make it a different one.
   */
  url: string
  /** 'sign-in': in the browser, at the service itself. */
  auth: 'sign-in' | 'none'
  /** Only these of its tools are switched on. */
  enabledTools?: readonly string[]
}

/**
 * The `url?: undefined` in the second half of the union lets code read `url` on any entry and tell
 * the two kinds apart by it; on a bare `NamedConnector` the property wouldn't exist for the
 * compiler. To make a named service connectable, give it `url` and `auth` together, as one without
 * the other doesn't fit the type. Stripe alone narrows its tools, to five.
 */
export const NAMED_CONNECTORS: readonly (CatalogConnector | (NamedConnector & { url?: undefined }))[] = [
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
    id: 'linear',
    name: 'Linear',
    category: 'dev',
    summary: 'Find, create and update issues and projects.',
  },
  {
    id: 'cloudflare',
    name: 'Cloudflare',
    category: 'cloud',
    summary: 'Manage Workers, DNS and the rest of your Cloudflare account.',
  },
  {
    id: 'cloudflare-docs',
    name: 'Cloudflare Docs',
    category: 'docs',
    summary: 'Search current Cloudflare documentation and Workers reference.',
  },
  {
    id: 'railway',
    name: 'Railway',
    category: 'cloud',
    summary: 'Manage Railway projects, services, deployments and logs.',
  },
  {
    id: 'clerk',
    name: 'Clerk',
    category: 'dev',
    summary: 'Manage Clerk apps, users, domains and SDK snippets.',
  },
  {
    id: 'notion',
    name: 'Notion',
    category: 'productivity',
    summary: 'Search, read and update your pages and databases.',
  },
  {
    id: 'figma',
    name: 'Figma',
    category: 'productivity',
    summary: 'Read designs and components from your Figma files.',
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
    id: 'axiom',
    name: 'Axiom',
    category: 'data',
    summary: 'Query logs, metrics and datasets with APL in Axiom.',
  },
  {
    id: 'supabase',
    name: 'Supabase',
    category: 'data',
    summary: 'Inspect Supabase databases in read-only mode.',
  },
  {
    id: 'atlassian',
    name: 'Atlassian Rovo',
    category: 'dev',
    summary: 'Search Jira issues and Confluence pages.',
  },
  {
    id: 'neon',
    name: 'Neon',
    category: 'data',
    summary: 'Manage Neon Serverless Postgres projects and branches.',
  },
  {
    id: 'posthog',
    name: 'PostHog',
    category: 'data',
    summary: 'Query product analytics, insights and experiments in PostHog.',
  },
  {
    id: 'prisma',
    name: 'Prisma Postgres',
    category: 'data',
    summary: 'Manage Prisma Postgres databases and inspect schemas.',
  },
  {
    id: 'resend',
    name: 'Resend',
    category: 'productivity',
    summary: 'Inspect Resend domains, emails and sending activity.',
  },
  {
    id: 'netlify',
    name: 'Netlify',
    category: 'cloud',
    summary: 'Manage Netlify sites, builds and deployments.',
  },
  {
    id: 'expo',
    name: 'Expo',
    category: 'cloud',
    summary: 'Build, test and manage Expo and EAS mobile apps.',
  },
  {
    id: 'semgrep',
    name: 'Semgrep',
    category: 'dev',
    summary: 'Run static security scans and review Semgrep findings.',
  },
  {
    id: 'intercom',
    name: 'Intercom',
    category: 'productivity',
    summary: 'Look up customer conversations and contacts.',
  },
  {
    id: 'calcom',
    name: 'Cal.com',
    category: 'productivity',
    summary: 'Check availability and manage Cal.com bookings and event types.',
  },
  {
    id: 'square',
    name: 'Square',
    category: 'payments',
    summary: 'Look up payments, orders and inventory.',
  },
  {
    id: 'paypal-sandbox',
    name: 'PayPal Sandbox',
    category: 'payments',
    summary: 'Look up PayPal sandbox invoices, orders and refunds.',
  },
  {
    id: 'shop',
    name: 'Shop by Shopify',
    category: 'payments',
    summary: 'Search Shopify products, compare offers and inspect variants.',
  },
  {
    id: 'deepwiki',
    name: 'DeepWiki',
    category: 'docs',
    summary: 'Ask questions about any public GitHub repository.',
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
  {
    id: 'aws-knowledge',
    name: 'AWS Knowledge',
    category: 'docs',
    summary: 'Search AWS documentation and check regional availability.',
  },
  {
    id: 'microsoft-learn',
    name: 'Microsoft Learn',
    category: 'docs',
    summary: 'Find Microsoft documentation and code examples.',
  },
  {
    id: 'huggingface',
    name: 'Hugging Face',
    category: 'docs',
    summary: 'Search Hugging Face models, datasets, papers and Spaces.',
  },
]

/**
 * Keeps the order of the full list and holds the same objects, not copies. Of the thirty entries
 * four have an address and remain: stripe, sentry, context7 and exa. An entry that gains a `url`
 * appears here without further change, and with it in the ids that `connect_connector` accepts.
 */
export const CONNECTOR_CATALOG = NAMED_CONNECTORS.filter((one) => one.url !== undefined)
