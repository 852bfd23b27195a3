/** Which files a call would change, how, and whether they lie in the folder that the conversation works in. */
import { isRecord } from '#core/records/open.ts'
import { remembered } from './identity.ts'
import { readPatch } from './patch.ts'
import { isWritten, type ToolInput } from './tools.ts'

const firstString = (input: ToolInput, keys: readonly string[]) =>
  keys.map((key) => input[key]).find((value) => typeof value === 'string')

/** Changes to several files at once: a list of records with a path each. */
const listedChanges = (input: ToolInput) =>
  [input.replace, input.changes]
    .find(Array.isArray)
    ?.filter((change): change is ToolInput & { path: string } => isRecord(change) && isWritten(change.path)) ?? []

export function approvalFiles(input: ToolInput): string[] {
  const named = [input.path, input.file_path, input.filePath, input.target_file].filter(isWritten)
  const patch = firstString(input, ['patch', 'input'])
  const patched = !named.length && patch !== undefined ? readPatch(patch).files : []
  const listed = listedChanges(input).map(({ path }) => path)
  return [...new Set([...named, ...patched, ...listed].map((path) => path.trim()))]
}

const oldTexts = ['search', 'old_string', 'old_str', 'oldText', 'old_text']
const newTexts = ['replace', 'replacement', 'new_string', 'new_str', 'newText', 'new_text']

const prefixed = (text: string, sign: string) => text.split(/\r?\n/).map((line) => `${sign} ${line}`)

/** The change as a patch, or as much like one as the call's input allows. `path` stands above it. */
export const approvalDiff = remembered((input: ToolInput, path: string | null): string | null => {
  if (isWritten(input.patch)) return input.patch
  if (isWritten(input.diff)) return input.diff
  const changes = listedChanges(input)
  if (changes.length) {
    const lines = changes.flatMap(({ path, content }) => [
      `+++ ${path}`,
      ...(typeof content === 'string' ? prefixed(content, '+') : []),
    ])
    return lines.join('\n')
  }
  const [before, after] = [firstString(input, oldTexts), firstString(input, newTexts)]
  if (before !== undefined && after !== undefined) {
    const head = path ? [`--- ${path}`, `+++ ${path}`] : []
    return [...head, ...prefixed(before, '-'), ...prefixed(after, '+')].join('\n')
  }
  return isWritten(input.content) ? input.content : null
})

/** Compares texts, so it knows nothing of links. What it can't tell lies outside. */
export function isOutsideWorkspace(path: string, workspace: string | null): boolean {
  const plain = withSlashes(path)
  if (!plain) return false
  // The home folder, and the current folder of another drive.
  if (/^(?:~(?:\/|$)|[a-z]:(?!\/))/i.test(plain)) return true
  const target = absolute(plain)
  if (!target) return collapsed(plain).escapes
  const folder = absolute(withSlashes(workspace ?? ''))
  return !folder || folder.kind !== target.kind || !`${target.path}/`.startsWith(`${folder.path}/`)
}

const withSlashes = (path: string) => path.trim().replaceAll('\\', '/')

/** Drives and network folders don't tell capitals from small letters. */
function absolute(path: string): { kind: 'drive' | 'network' | 'root'; path: string } | null {
  const drive = /^[a-z]:(?=\/)/i.exec(path)?.[0]
  const { pieces } = collapsed(path.slice(drive?.length ?? 0))
  if (drive) return { kind: 'drive', path: [drive, ...pieces].join('/').toLowerCase() }
  if (path.startsWith('//')) return { kind: 'network', path: ['/', ...pieces].join('/').toLowerCase() }
  return path.startsWith('/') ? { kind: 'root', path: ['', ...pieces].join('/') } : null
}

/** Without "." and "..". A path that leads out of where it begins escapes. */
function collapsed(path: string): { pieces: string[]; escapes: boolean } {
  const pieces: string[] = []
  let escapes = false
  for (const piece of path.split('/')) {
    if (piece === '..') escapes = pieces.pop() === undefined || escapes
    else if (piece && piece !== '.') pieces.push(piece)
  }
  return { pieces, escapes }
}
