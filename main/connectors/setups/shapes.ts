/** Where each program writes what a connector is made of. */
import type { NoteCode } from './notes.ts'
import { isObject } from './values.ts'

/** One connector as any of them describes it. Whoever judges it reads the values. */
export interface Description {
  command?: unknown
  args?: unknown
  env?: unknown
  /** Names of variables that it gets as they are. */
  passedOn?: unknown
  folder?: unknown
  url?: unknown
  isSse?: boolean
  headers?: unknown
  variableHeaders?: unknown
  bearerVariable?: unknown
  isOff?: boolean
  allowedTools?: unknown
  deniedTools?: unknown
  /**
   * Codes for settings that have no field here, such as timeouts or a sign-in, so that they aren't
   * dropped silently.
   */
  notes: NoteCode[]
}

type Entry = Record<string, unknown>
type Shape = (entry: Entry) => Description

export type SetupFormat = keyof typeof formats

/**
 * Only null and undefined count as missing: `timeout: 0` or an empty text is there.
 */
const isThere = (value: unknown) => value !== undefined && value !== null
const isFilled = (value: unknown) => Array.isArray(value) && value.length > 0

/**
 * Keeps the codes whose condition holds: `{ env_file: false, timeouts: true }` gives
 * `['timeouts']`.
 */
const notesOf = (all: Partial<Record<NoteCode, boolean>>) =>
  Object.entries(all).flatMap(([code, applies]) => (applies ? [code as NoteCode] : []))

/**
 * If an entry has several addresses, `httpUrl` goes before `serverUrl`, and that before `url`. In
 * the same way `includeTools` goes before `tools`.
 */
const usual: Shape = (entry) => {
  const { tools } = entry
  // Exactly `['*']` means no limit and becomes undefined, as if no list were given. `['*', 'a']`
  // is passed on as it stands.
  const isAll = Array.isArray(tools) && tools.length === 1 && tools[0] === '*'
  return {
    ...{ command: entry.command, args: entry.args, env: entry.env, folder: entry.cwd, headers: entry.headers },
    url: entry.httpUrl ?? entry.serverUrl ?? entry.url,
    isSse: (entry.type ?? entry.transport) === 'sse',
    isOff: entry.disabled === true || entry.enabled === false,
    allowedTools: entry.includeTools ?? (isAll ? undefined : tools),
    deniedTools: entry.excludeTools,
    notes: notesOf({
      env_file: isThere(entry.envFile) || isThere(entry.env_file),
      sign_in: isObject(entry.oauth) || isObject(entry.auth),
      approvals_not_carried: entry.trust === true || isFilled(entry.alwaysAllow) || isFilled(entry.autoApprove),
      timeouts: isThere(entry.timeout),
    }),
  }
}

/** An address under this name alone is of the older kind there. */
const gemini: Shape = (entry) => {
  const description = usual(entry)
  // `usual` has merged the three names into one `url`, so the entry itself must be asked which was
  // used. `{ url }` alone gives true; with `httpUrl` beside it, only the stated type decides.
  const isOld = isThere(entry.url) && !isThere(entry.httpUrl) && !isThere(entry.serverUrl)
  return { ...description, isSse: description.isSse || isOld }
}

/**
 * `http_headers` and `env_http_headers` stay in separate fields, since the second kind is handed
 * on as `variableHeaders`. Any of the three timeout settings gives one note.
 */
const codex: Shape = (entry) => ({
  ...{ command: entry.command, args: entry.args, env: entry.env, passedOn: entry.env_vars, folder: entry.cwd },
  ...{ url: entry.url, headers: entry.http_headers, variableHeaders: entry.env_http_headers },
  bearerVariable: entry.bearer_token_env_var,
  isOff: entry.enabled === false,
  ...{ allowedTools: entry.enabled_tools, deniedTools: entry.disabled_tools },
  notes: notesOf({
    timeouts: ['startup_timeout_sec', 'tool_timeout_sec', 'startup_timeout_ms'].some((name) => isThere(entry[name])),
  }),
})

const opencode: Shape = (entry) => {
  // `['run', '-y', 'x']` becomes the command `run` with `['-y', 'x']`. A plain text is wrapped
  // first and gets no arguments; an empty list leaves the command undefined.
  const [command, ...args] = Array.isArray(entry.command) ? entry.command : [entry.command]
  return {
    ...{ command, args, env: entry.environment, url: entry.url, headers: entry.headers },
    isOff: entry.enabled === false,
    notes: notesOf({ sign_in: isObject(entry.oauth), timeouts: isThere(entry.timeout) }),
  }
}

const zed: Shape = (entry) => {
  // The command is either an object with `path`, `args` and `env`, or stands beside `args` and
  // `env` in the entry. In the second case `path` is set last, so that it is the command even if
  // the entry has a `path` of its own.
  const { path, args, env } = isObject(entry.command) ? entry.command : { ...entry, path: entry.command }
  return {
    ...{ command: path, args, env, url: entry.url, headers: entry.headers },
    isOff: entry.enabled === false,
    notes: notesOf({
      app_extension: entry.source === 'extension' || (!isThere(entry.command) && !isThere(entry.url)),
    }),
  }
}

/** Under which name the connectors stand, and how. The first that a file has tells what it is. */
export const formats = {
  mcp_servers: { key: 'mcpServers', shape: usual },
  codex: { key: 'mcp_servers', shape: codex },
  zed: { key: 'context_servers', shape: zed },
  vscode: { key: 'servers', shape: usual },
  opencode: { key: 'mcp', shape: opencode },
  gemini: { key: 'mcpServers', shape: gemini },
} satisfies Record<string, { key: string; shape: Shape }>
