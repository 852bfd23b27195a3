/** What a word that begins with "@" can name, and what it becomes. */
import { fileMention } from '#renderer/foundation/attachments/prompt.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { PersonView } from '#renderer/foundation/thread/types.ts'
import type { FolderFiles, FoundFiles } from '#core/engine/workspace.ts'
import { isSensitivePath } from '#renderer/transcript/cardRecords/privacy.ts'

export const MENTION_LIMIT = 20
export const MENTION_DELAY = 100

export interface MentionQuery {
  /** Where the "@" stands. */
  start: number
  /** The caret, or behind the quote that follows it. */
  end: number
  query: string
}

export interface Participant {
  kind: 'vuzez' | 'person'
  id: string
  handle: string
  label: string
  detail: string
}

export interface FileRow {
  path: string
  dir: boolean
}

export type Mention = Participant | FileRow

/** A path in quotes, as far as the caret. */
const quotedPath = /(?<!\S)@(["'])((?:(?!\1).)+)$/

export function mentionQueryAt(draft: string, caret: number): MentionQuery | null {
  const before = draft.slice(0, caret)
  const [, quote, path = ''] = quotedPath.exec(before) ?? []
  // Behind a folder that was chosen the closing quote waits already. Whoever types a quote closes the menu.
  if (quote && draft[caret] === quote) return { start: caret - path.length - 2, end: caret + 1, query: path }
  const start = before.lastIndexOf('@')
  const query = before.slice(start + 1)
  if (start < 0 || /[\s"]/.test(query) || /\S/.test(before[start - 1] ?? '')) return null
  return { start, end: before.length, query }
}

/** The Vuzez first, then everybody but the person who is writing. */
export function mentionParticipants(people: readonly PersonView[], vuzezName: string, query: string): Participant[] {
  const wanted = query.trim().toLowerCase()
  const fits = (name: string) => name.toLowerCase().includes(wanted)
  const label = vuzezName.trim() || translate('vuzez.default_name')
  const vuzez: Participant = { kind: 'vuzez', id: 'vuzez', handle: 'vuzez', label, detail: '@vuzez' }
  const others = people
    .filter(({ you, name }) => !you && name.trim() && fits(name))
    .map(({ id, name, roleWord }): Participant => {
      return { kind: 'person', id, handle: name.trim(), label: name.trim(), detail: roleWord }
    })
  return fits('vuzez') || fits(vuzezName) ? [vuzez, ...others] : others
}

const isOffered = (path: string) => path !== '' && !isSensitivePath(path)

/** The Engine's list of the folder for no query, else what it has found, with the folders that fit first. */
export function mentionFileRows(
  query: string,
  { entries = [], paths = [] }: Partial<FolderFiles & FoundFiles>,
): FileRow[] {
  if (!query) {
    const rows = entries.map(({ path, kind }) => ({ path, dir: kind === 'directory' }))
    return rows.filter(({ path }) => isOffered(path)).slice(0, MENTION_LIMIT)
  }
  const files = [...new Set(paths.filter(isOffered))]
  const wanted = query.replace(/\/+$/, '').toLowerCase()
  const looksInside = query.endsWith('/') && wanted !== ''
  const fits = (folder: string) => (looksInside ? folder.startsWith(`${wanted}/`) : folder.includes(wanted))
  const folders = [...new Set(files.flatMap(foldersAbove))].filter(
    (path) => fits(path.toLowerCase()) && isOffered(path),
  )
  const rows = [...folders.map((path) => ({ path, dir: true })), ...files.map((path) => ({ path, dir: false }))]
  return rows.slice(0, MENTION_LIMIT)
}

const foldersAbove = (path: string) => [...path.matchAll(/(?<=.)\//g)].map(({ index }) => path.slice(0, index))

/** What is written, before and after the caret. One types on inside a folder, and so before the quote that closes it. */
export function mentionText(mention: Mention): [before: string, after: string] {
  if ('handle' in mention) return [`@${mention.handle} `, '']
  if (!mention.dir) return [`${fileMention(mention.path, null)} `, '']
  const written = fileMention(`${mention.path}/`, null)
  const end = written.lastIndexOf('/') + 1
  return [written.slice(0, end), written.slice(end)]
}

/**
 * Whoever means the folder itself writes on as behind any other mention: a space after its slash leads out of the quotes,
 * as does the quote. Answers what the key adds behind them; null where it is a letter like any other.
 */
export function leavingQuotes({ end, query }: MentionQuery, caret: number, key: string, quote?: string): string | null {
  if (end === caret) return null
  if (key === quote) return ''
  return key === ' ' && query.endsWith('/') ? key : null
}
