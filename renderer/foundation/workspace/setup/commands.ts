/** How a repository wants its worktrees set up, run and put away: it says so in files of its own. */
import { read, record, words } from '#core/records/open.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { type ManifestError, parseWorktreesManifest, type ScriptPlatform } from './manifest.ts'

/**
 * Both lie in the same folder of the repository. The first is asked first, and the second counts
 * where the first has no commands.
 */
export type SetupSource = 'worktrees.toml' | 'scripts.json'

/** Null where nothing is to be set up. */
export type SetupCommands =
  { commands: string[]; source: SetupSource } | { source: SetupSource; error: ManifestError } | null

/**
 * A script that is missing, empty or nothing but space is null here, so a plain truth check is
 * enough for callers.
 */
export interface ScriptsManifest {
  setup: string | null
  run: string | null
  archive: string | null
}

export const setupSourcePath = (source: SetupSource): string => `.ridavuz/${source}`

/** A file that can't be had counts as none. Most repositories have neither. */
async function readFile(host: EngineHost, threadId: string, source: SetupSource) {
  const query = { path: setupSourcePath(source), thread_id: threadId }
  return (await ask(host, 'GET /v1/workspace/files/read', { query })).body
}

/**
 * A fault in `worktrees.toml` is told and ends the search, so that a broken file isn't hidden by
 * commands from the other one.
 */
export async function readWorktreeSetupCommands(
  host: EngineHost,
  threadId: string,
  platform: ScriptPlatform = 'unix',
): Promise<SetupCommands> {
  const source = 'worktrees.toml'
  const file = await readFile(host, threadId, source)
  // A truncated file could still parse, as a shorter list of commands, so it is refused before the
  // parser sees it.
  if (file?.truncated || file?.encoding === 'base64') {
    return { source, error: { line: 1, key: null, message: translate('workspace.setup_file.no_text') } }
  }
  // A missing file is parsed as empty text, which is valid and has no commands, and so leads on to
  // `scripts.json`.
  const parsed = parseWorktreesManifest(file?.content ?? '', platform)
  if (!parsed.ok) {
    const { line, key, message } = parsed
    return { source, error: { line, key, message } }
  }
  if (parsed.commands.length > 0) return { source, commands: parsed.commands }
  const setup = (await readScriptsManifest(host, threadId))?.setup
  return setup ? { source: 'scripts.json', commands: [setup] } : null
}

/**
 * Space is trimmed for the test alone; the text itself is kept as written, so `"b "` stays `"b "`.
 */
const script = words
  .max(65_536)
  .optional()
  .transform((text) => (text?.trim() ? text : null))
const Scripts = record(() => ({ setup: script, run: script, archive: script }))

export async function readScriptsManifest(host: EngineHost, threadId: string): Promise<ScriptsManifest | null> {
  const file = await readFile(host, threadId, 'scripts.json')
  if (!file) return null
  // Covers both broken JSON and a value of the wrong type, such as `{"setup":1}`. Either makes the
  // whole file count as none.
  try {
    return read(Scripts, JSON.parse(file.content))
  } catch {
    return null
  }
}
