/** Reads a setup of tool servers as other programs write them, in JSON or TOML. */
import { parse as parseToml } from 'smol-toml'
import { isRecord } from '#core/records/open.ts'
import { z } from '#core/schema.ts'
import {
  checkImportCommand,
  checkImportUrl,
  hasSecretShape,
  type ImportCommand,
  type ImportUrl,
  isPortableName,
} from './rules.ts'

/**
 * Counted in UTF-16 units, as `length` does, not in bytes. A text of exactly this length is still
 * read.
 */
export const PORTABLE_TEXT_LIMIT = 131_072
/**
 * With 129 servers the whole setup is refused, not just the last one.
 */
const MOST_SERVERS = 128
/**
 * Beyond this only the one server loses its destination.
 */
const MOST_TOOLS = 256

export type PortableDestination = (ImportCommand | ImportUrl) & { enabled_tools?: string[] }

export interface PortableServerRow {
  /** Null for one that can't be used here. */
  name: string | null
  /** Null for one that can't be added from here. */
  destination: PortableDestination | null
  /** It brings secrets, or wants some. */
  credentialSetup: boolean
}

/**
 * The key under which the servers stood. It goes along with each entry, because it decides which
 * fields are understood.
 */
type Section = 'mcpServers' | 'mcp_servers' | 'servers' | 'mcp'
type Fields = Record<string, unknown>

const sections = {
  json: ['mcpServers', 'mcp', 'servers'],
  toml: ['mcp_servers', 'mcpServers', 'servers', 'mcp'],
} as const

/** Null when it is no such setup. One strange server doesn't keep the others out. */
export function parsePortableMcpConfig(text: string): PortableServerRow[] | null {
  // Length and blankness are checked before any parser sees the text.
  const read = text.length <= PORTABLE_TEXT_LIMIT && text.trim() ? readDocument(text) : null
  const servers = read && serversOf(read.document, read.section)
  const entries = Object.entries(servers ?? {})
  if (!read || entries.length === 0 || entries.length > MOST_SERVERS) return null
  // A name that can't be used isn't passed on. Its row stays, so the person sees that something
  // was refused.
  return entries.map(([name, entry]) =>
    isPortableName(name)
      ? {
          name,
          destination: portableDestination(entry, read.section),
          credentialSetup: wantsCredentials(entry, read.section),
        }
      : { name: null, destination: null, credentialSetup: false },
  )
}

/**
 * TOML is tried only if the text isn't JSON. Besides `$schema` in JSON, the section has to be the
 * only key at the top, so a whole settings file with other keys is refused.
 */
function readDocument(text: string): { document: Fields; section: Section } | null {
  const json = attempt(() => JSON.parse(text))
  const document = json === undefined ? attempt(() => parseToml(text)) : json
  if (!isRecord(document)) return null
  const known: readonly string[] = json === undefined ? sections.toml : sections.json
  const keys = Object.keys(document).filter((key) => json === undefined || key !== '$schema')
  return keys.length === 1 && known.includes(keys[0]!) ? { document, section: keys[0] as Section } : null
}

/**
 * Undefined can stand for failure because JSON has no such value. A text of just `null` is
 * therefore valid JSON and isn't tried as TOML.
 */
function attempt(parse: () => unknown): unknown {
  try {
    return parse()
  } catch {
    return undefined
  }
}

/**
 * Under `mcp` the servers may lie one level deeper. `{ mcp: { servers: { a: … } } }` gives `a`,
 * but a `type` inside `servers` means that this is itself a server of that name. Anything beside
 * the deeper `servers` makes the answer null.
 */
function serversOf(document: Fields, section: Section): Fields | null {
  const all = document[section]
  if (!isRecord(all)) return null
  if (section !== 'mcp' || !isRecord(all.servers) || 'type' in all.servers) return all
  return Object.keys(all).length === 1 ? all.servers : null
}

// Entries ----------------------------------------------------------------------------------------------------------------

const text = z
  .string()
  .regex(/^[ -~]{1,2048}$/)
  .refine((word) => !hasSecretShape(word))
/**
 * An empty object passes and one with any key fails, so an entry that brings values here gets no
 * destination.
 */
const none = z.strictObject({}).optional()
const flags = { enabled: z.boolean().optional(), disabled: z.boolean().optional() }
const tools = { tools: z.unknown().optional(), enabled_tools: z.unknown().optional() }

/**
 * Strict, like the other entry shapes: a field not listed fails the whole entry instead of being
 * dropped unnoticed.
 */
const CommandEntry = z.strictObject({
  ...{ command: text, args: z.array(text).max(64).default([]), env: none },
  type: z.enum(['stdio', 'local']).optional(),
  ...flags,
  ...tools,
})
const UrlEntry = z.strictObject({
  ...{ url: text, headers: none },
  type: z.enum(['http', 'streamable-http', 'sse']).optional(),
  ...flags,
  ...tools,
})
/**
 * Program and arguments share one list here, so 65 is the one program plus the 64 arguments that
 * `CommandEntry` allows.
 */
const LocalEntry = z.strictObject({
  type: z.literal('local'),
  command: z.array(text).min(1).max(65),
  environment: none,
  ...flags,
})
const RemoteEntry = z.strictObject({ type: z.literal('remote'), url: text, headers: none, ...flags })

/** Null when something about it has to be looked at. */
export function portableDestination(entry: unknown, section: Section): PortableDestination | null {
  if (section === 'mcp') {
    const local = LocalEntry.safeParse(entry).data
    const remote = RemoteEntry.safeParse(entry).data
    if (local) return checkImportCommand(local.command[0]!, local.command.slice(1))
    return remote ? checkImportUrl(remote.url, false) : null
  }
  // At most one of the two fits, since each requires a field that the other forbids.
  const local = CommandEntry.safeParse(entry).data
  const remote = UrlEntry.safeParse(entry).data
  const read = local ?? remote
  const destination = local
    ? checkImportCommand(local.command, local.args)
    : remote
      ? checkImportUrl(remote.url, remote.type === 'sse')
      : null
  // Under `mcp_servers`, `enabled_tools` goes before `tools`; elsewhere `tools` alone is read.
  const only = (section === 'mcp_servers' ? read?.enabled_tools : undefined) ?? read?.tools
  if (!destination || only === undefined || isAllTools(only)) return destination
  // A list that is empty, too long or holds an unusable name gives null. Adding the server without
  // its list would open more tools than the setup allowed.
  const isList = Array.isArray(only) && only.length > 0 && only.length <= MOST_TOOLS && only.every(isPortableName)
  return isList ? { ...destination, enabled_tools: only } : null
}

const isAllTools = (only: unknown) => Array.isArray(only) && only.length === 1 && only[0] === '*'

const credentialKeys = ['auth', 'oauth', 'env', 'environment', 'headers', 'envFile', 'env_variables']
const tomlCredentialKeys = ['env_vars', 'http_headers', 'env_http_headers', 'bearer_token_env_var']

/**
 * Tells why a row has no destination. Names of fields are enough; their values are only checked
 * for being empty, so `env: {}` wants nothing.
 */
function wantsCredentials(entry: unknown, section: Section): boolean {
  if (!isRecord(entry)) return false
  const keys = section === 'mcp_servers' ? [...credentialKeys, ...tomlCredentialKeys] : credentialKeys
  return keys.some((key) => !isEmpty(entry[key]))
}

/**
 * An empty array counts as empty too, but `false` and 0 don't.
 */
const isEmpty = (value: unknown) =>
  value === undefined ||
  value === null ||
  value === '' ||
  (typeof value === 'object' && Object.keys(value).length === 0)
