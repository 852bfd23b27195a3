/** Reads the connectors out of another program's file of settings. */
import { parse as parseToml } from 'smol-toml'
import stripJsonComments from 'strip-json-comments'
import { judgeSetupServer, type SetupCandidate } from './judge.ts'
import { type Description, formats, type SetupFormat } from './shapes.ts'
import { isObject, type SetupContext } from './values.ts'

/**
 * Applied after a folder's own entries are merged with the shared ones, so a name that occurs in
 * both counts once.
 */
const mostServers = 256

/** Null when the file isn't what it should be. Without a format it tells itself which it has. */
export function parseSetupCandidates(
  { path, format }: { path: string; format: SetupFormat | null },
  text: string,
  context: SetupContext,
): SetupCandidate[] | null {
  // A byte order mark would make JSON.parse throw, so it goes first. Text that can't be parsed
  // arrives as undefined, and the result is then null, not an empty list.
  const root = parse(path, text.replace(/^\uFEFF/, ''))
  const known = format ?? detectSetupFormat(root)
  return known && collectSetupServers(known, root, context)
}

function parse(path: string, text: string): unknown {
  try {
    return /\.toml$/i.test(path) ? parseToml(text) : JSON.parse(stripJsonComments(text, { trailingCommas: true }))
  } catch {
    return undefined
  }
}

export function detectSetupFormat(root: unknown): SetupFormat | null {
  const names = Object.keys(formats) as SetupFormat[]
  // The first format in the order of `formats` whose key holds an object wins, so that order
  // decides for a file with several such keys.
  return (isObject(root) && names.find((name) => isObject(root[formats[name].key]))) || null
}

export function collectSetupServers(format: SetupFormat, root: unknown, context: SetupContext) {
  if (!isObject(root)) return null
  const { key, shape } = formats[format]
  // A file without the expected key may still hold its servers under the key of codex. They are
  // then read in that shape too.
  const isOther = format === 'mcp_servers' && root[key] === undefined && isObject(root[formats.codex.key])
  const servers = isOther ? root[formats.codex.key] : root[key]
  // A missing key is let through: the servers may lie under `projects` alone, and otherwise the
  // list is empty.
  if (servers !== undefined && !isObject(servers)) return null

  const found = new Map<string, Description>()
  // A later call replaces an entry of the same name, but a Map keeps its first position. With `db`
  // and `docs` shared, a folder's own `db` is still listed first.
  const take = (entries: unknown, read: (entry: Record<string, unknown>) => Description) => {
    for (const [name, entry] of Object.entries(isObject(entries) ? entries : {})) {
      found.set(name, isObject(entry) ? read(entry) : { notes: ['unknown_shape'] })
    }
  }
  take(servers, isOther ? formats.codex.shape : shape)
  if (format === 'mcp_servers') take(ofProject(root.projects, context), shape)
  return [...found].slice(0, mostServers).map(([name, description]) => judgeSetupServer(name, description, context))
}

/** One program keeps what is meant for a folder in the person's own file. */
function ofProject(projects: unknown, { folder, system }: SetupContext): unknown {
  // Makes '/work/shop/' and '/work/shop' equal. Case counts except on Windows.
  const like = (path: string) => {
    const same = path.replaceAll('\\', '/').replace(/\/+$/, '')
    return system === 'win32' ? same.toLowerCase() : same
  }
  if (!isObject(projects) || folder === null) return null
  const [, project] = Object.entries(projects).find(([path]) => like(path) === like(folder)) ?? []
  return isObject(project) ? project.mcpServers : null
}
