/** Why an Engine didn't start, or what it had to mend first, from what it wrote, in the person's words. */
import { isAbsolute } from 'node:path'
import type { HostTextKey } from '#main/texts/texts.ts'
import type { EngineNeeds } from './needs.ts'

/** An error whose message is for the person. */
export class EngineStartError extends Error {
  /** The Engine's settings file, when a mistake in it is the reason. */
  readonly settingsFile: string | null
  /** Another Engine works in the folder. */
  readonly folderTaken: boolean
  constructor(message: string, settingsFile: string | null, folderTaken = false) {
    super(message)
    this.settingsFile = settingsFile
    this.folderTaken = folderTaken
  }
}

/** The start was called off; nobody needs to hear of it. */
export class EngineStoppedError extends Error {}

const notAFolder = process.platform === 'win32' ? '(os error 267)' : '(os error 20)'

const folderTaken = 'engine.another_ridavuz_is_working_in_this_folder'

/** In order: the first that fits is the reason. */
const reasons: [key: HostTextKey, fits: (text: string) => boolean][] = [
  ['engine.another_ridavuz_is_running', (text) => text.includes('already active in another process')],
  [folderTaken, (text) => text.includes('owns delegated coordination')],
  [
    'engine.local_connection_path_too_long',
    (text) => text.includes('daemon socket path ') && text.includes(' bytes; this platform allows at most '),
  ],
  [
    'engine.settings_path_not_directory',
    (text) =>
      (text.includes('failed to inspect config path ') || text.includes('failed to resolve config directory ')) &&
      (text.includes('not a directory') || text.includes(notAFolder)),
  ],
  ['engine.disk_full', (text) => text.includes('disk is full') || text.includes('no space left')],
  ['engine.disk_read_only', (text) => text.includes('read-only file system') || text.includes('readonly database')],
  [
    'engine.the_operating_system_blocked_ridavuz_from_o',
    (text) => text.includes('operation not permitted') || text.includes('permission denied'),
  ],
]

export function engineStartError(output: string, { texts }: Pick<EngineNeeds, 'texts'>) {
  const text = output.toLowerCase()
  const reason = reasons.find(([, fits]) => fits(text))?.[0] ?? 'engine.ridavuz_exited_during_startup_check_its_con'
  return new EngineStartError(texts.hostTranslate(reason), null, reason === folderTaken)
}

/** An Engine takes over what it can read of a damaged store, which can take its time, before it listens. */
export const isMending = (output: string) => output.includes('The store is damaged')

/** What became of a damaged store; null when there was none. */
export function storeDamage(output: string, { texts, secrets }: Pick<EngineNeeds, 'texts' | 'secrets'>) {
  const [, count, path] =
    /The store was damaged\. Conversations saved: (\d+)\. The damaged one: (.+)/.exec(output) ?? []
  if (!count || !path) return null
  const shown = { count, path: secrets.shortenHomePath(path) }
  return () => ({
    message: texts.hostTranslate('engine.store_damaged'),
    detail: texts.hostTranslate('engine.store_damaged_detail', shown),
  })
}

export function settingsFileError(output: string, needs: Pick<EngineNeeds, 'texts' | 'secrets'>) {
  const [, path, line] = /failed to parse config at "([^"\r\n]+)" \(line (\d+)/.exec(output) ?? []
  if (!path || !line || !isAbsolute(path)) return engineStartError(output, needs)
  const shown = { line, path: needs.secrets.shortenHomePath(path) }
  return new EngineStartError(needs.texts.hostTranslate('engine.settings_file_mistake', shown), path)
}
