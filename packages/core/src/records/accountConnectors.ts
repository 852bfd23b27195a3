/** Connectors that belong to a person's account: the apps that there are for it, and the connections that it holds. */
import { late, z } from '#core/schema.ts'

const text = z.string()

/** It becomes a part of paths. */
export const AccountConnectorId = text
  .max(200)
  .regex(/^[\w:@~-][\w.:@~-]*$/)
  .refine((id) => !id.includes('..'))

/** Names of what may be reached; one that ends in ":read" changes nothing there. */
const scopes = z.array(text).max(500)
const server = z.object({ url: text }).nullish()

export const AccountConnectorTool = late(() =>
  z.object({
    id: text,
    label: text,
    description: text.optional(),
    /** It changes something. */
    mutating: z.boolean(),
    requiredScopes: scopes,
  }),
)
export type AccountConnectorTool = z.infer<typeof AccountConnectorTool>

const tools = late(() => z.array(AccountConnectorTool).max(500))

export const AccountConnectorManifest = late(() =>
  z.object({
    connectorId: AccountConnectorId,
    /** 'mcp': a server of tools somewhere. 'service': the platform itself. */
    kind: text,
    server,
    scopes,
    tools,
  }),
)
export type AccountConnectorManifest = z.infer<typeof AccountConnectorManifest>

/** How a person signs in to an app. */
export const AccountConnectorOAuth = late(() =>
  z.object({
    configured: z.boolean(),
    supported: z.boolean(),
    pkce: z.boolean(),
    grantType: text,
    providerId: text,
    scopes: z.array(text.min(1)).max(200),
  }),
)
export type AccountConnectorOAuth = z.infer<typeof AccountConnectorOAuth>

/** One connection of an app. */
export const AccountConnectorInstallation = late(() =>
  z.object({
    id: AccountConnectorId,
    connectorId: AccountConnectorId,
    kind: text,
    label: text,
    summary: text.optional(),
    server,
    status: text,
    verifiedAt: text.nullish(),
    /** Whoever tests or ends the connection names it. */
    verificationRevision: text.regex(/^[0-9a-f]{64}$/).optional(),
    /** False: it isn't what the catalog says of this app, so it bears its own name. */
    matchesCatalog: z.boolean().optional(),
    connectionLabel: text.optional(),
    connectionKey: text.optional(),
    enabledScopes: scopes,
    /** What its server has reported. */
    discoveredTools: z.array(z.object({ name: text, description: text.optional() })).max(500),
    tools: tools.optional(),
    permissions: z.object({ default: text, tools: z.record(text, text) }).nullish(),
    credentialConfigured: z.boolean().nullish(),
    oauthCredential: z
      .object({
        state: text,
        expiresAt: text.nullish(),
        updatedAt: text.nullish(),
        accountId: text.nullish(),
        grantedScopes: scopes.nullish(),
      })
      .nullish(),
  }),
)
export type AccountConnectorInstallation = z.infer<typeof AccountConnectorInstallation>

export const AccountConnectorApp = late(() =>
  z.object({
    id: AccountConnectorId,
    label: text,
    summary: text,
    category: text,
    status: text,
    installable: z.boolean(),
    authentication: text.optional(),
    connectionMethod: text.optional(),
    oauth: AccountConnectorOAuth.nullish(),
    manifest: AccountConnectorManifest.nullish(),
    /** The first of its connections. */
    installation: AccountConnectorInstallation.nullish(),
    connections: z.array(AccountConnectorInstallation).max(100).optional(),
  }),
)
export type AccountConnectorApp = z.infer<typeof AccountConnectorApp>

export const AccountPluginsAnswer = late(() =>
  z.object({
    plugins: z.array(AccountConnectorApp).max(2000),
    /** Whether the platform heeds what a change was based on. Without that nothing is changed. */
    configurationCapabilities: z
      .object({ expectedAbsent: z.boolean().optional(), expectedRevision: z.boolean().optional() })
      .optional(),
  }),
)
export type AccountPluginsAnswer = z.infer<typeof AccountPluginsAnswer>

export const DisconnectAnswer = late(() =>
  z.object({
    installation: z.object({ id: AccountConnectorId, connectorId: AccountConnectorId, status: z.literal('revoked') }),
    disconnect: z.object({
      /** What was kept to sign in with is gone. */
      custodyErased: z.literal(true),
      /** Whether the service itself has ended the access. */
      providerRevocation: z.enum(['confirmed', 'unsupported', 'failed', 'not_applicable']),
    }),
  }),
)
export type DisconnectAnswer = z.infer<typeof DisconnectAnswer>
