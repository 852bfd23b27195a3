import { lstat, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { gitUnquoted } from '#core/git/names.ts'
import { gitDiffOptions } from '#core/git/options.ts'
import { portionsOf } from '#engine/workspace/portions.ts'
import { readDiff } from '#engine/workspace/gitDiff.ts'
import { namesIn, type OwnGit } from './ownGit.ts'

export interface Difference {
  path: string
  change: 'added' | 'modified' | 'deleted'
  /** Null where nobody can tell. A new file has none of these yet. */
  added: number | null
  removed: number | null
  diff: string | null
  /** Where a copy of the old file lies; null when there was none, or none can be had. */
  copy: string | null
  /** As it was. */
  executable: boolean
  /** It can be run now, or can't any more. */
  isMode: boolean
}

interface Comparing {
  git: OwnGit
  /** How it was. */
  index: string
  copies: string
  /** Whether a file that the index doesn't hold has changed. */
  isNew(name: string): Promise<boolean>
  /** Files that it doesn't hold as they were. */
  leftOut: Iterable<string>
  largestFile: number
}

const mostChanged = 1000
const mostPatches = 8 * 1024 * 1024
/** A branch full of pictures would take as much room again, and the time to write them. */
const mostCopied = 200 * 1024 * 1024

/** Of a file that nobody has an old version of. */
const bare = { added: null, removed: null, diff: null, copy: null, executable: false, isMode: false }

export async function readDifferences({ git, index, copies, isNew, leftOut, largestFile }: Comparing) {
  const shape = ['--raw', '--numstat', '--patch', '-z', '--no-renames', '--ignore-submodules=all', '--relative']
  const [compared, others] = await Promise.all([
    git.ask(['diff-files', ...gitDiffOptions, ...shape, '--', '.'], { index, outputLimit: mostPatches }),
    git.ask(['ls-files', '-z', '-o', '--exclude-standard'], { index }),
  ])
  if (!compared || !others) return null
  const { entries, rest } = readRaw(compared.output)
  const patches = readDiff(rest, mostPatches, !compared.isWhole)
  const counts = new Map(patches.files.map((file) => [file.path, file]))
  const texts = patchesIn(patches.diff)
  const sizes = await sizesOf(
    git,
    index,
    entries.map(({ path }) => path),
  )

  const files: Difference[] = []
  for (const { path, status, mode, isMode } of entries) {
    if (!(await isNew(path))) continue
    const { added = null, deleted = null } = counts.get(path) ?? {}
    const change = status === 'D' ? 'deleted' : 'modified'
    files.push({
      ...{ path, change, added, removed: deleted, diff: texts.get(path) ?? null, copy: null },
      ...{ executable: mode === '100755', isMode },
    })
  }
  for (const path of namesIn(others.output)) {
    if (await isNew(path)) files.push({ path, change: 'added', ...bare })
  }
  const listed = new Set(files.map(({ path }) => path))
  for (const path of leftOut) {
    const isGone = !listed.has(path) && !(await lstat(join(git.folder, path)).catch(() => null))
    if (isGone) files.push({ path, change: 'deleted', ...bare })
  }
  const kept = files.slice(0, mostChanged)

  // Links and modules have no old text to go back to.
  const plain = new Set(entries.filter(({ mode }) => mode.startsWith('100')).map(({ path }) => path))
  const wanted: Difference[] = []
  let room = mostCopied
  for (const file of kept) {
    const size = sizes.get(file.path)
    if (!plain.has(file.path) || size === undefined || size > Math.min(largestFile, room)) continue
    room -= size
    wanted.push(file)
  }
  await mkdir(copies, { recursive: true, mode: 0o700 })
  for (const some of portionsOf(wanted.map(({ path }) => path))) {
    await git.ask(['checkout-index', '--quiet', `--prefix=${copies}/`, '--', ...some], { index })
  }
  for (const file of wanted) {
    const copy = join(copies, git.prefix, file.path)
    const stats = await lstat(copy).catch(() => null)
    // Where git keeps another form of a file than the one that lay here, there is no telling what that was.
    if (stats?.size === sizes.get(file.path)) file.copy = copy
    else file.diff = null
  }
  return { files: kept, truncated: kept.length < files.length }
}

/** First a line for each file, ":old-mode new-mode old-id new-id letter", and its path. */
function readRaw(output: Buffer) {
  const entries: { path: string; status: string; mode: string; isMode: boolean }[] = []
  let at = 0
  while (output[at] === 58) {
    const middle = output.indexOf(0, at)
    const end = output.indexOf(0, middle + 1)
    if (end < 0) break
    const [mode = '', now, , , status = ''] = output.toString('utf8', at + 1, middle).split(' ')
    // Files that are in conflict come once more, as what they are now.
    const path = output.toString('utf8', middle + 1, end)
    if (status !== 'U') entries.push({ path, status, mode, isMode: mode !== now })
    at = end + 1
  }
  return { entries, rest: output.subarray(at) }
}

/** By path. No renamed file is among them, so both names of a patch are the same. */
function patchesIn(text: string): Map<string, string> {
  const found = new Map<string, string>()
  for (const patch of text.split(/^(?=diff --git )/m)) {
    const names = patch.slice('diff --git '.length, patch.indexOf('\n'))
    found.set(gitUnquoted(names.slice(0, (names.length - 1) / 2)).slice(2), patch)
  }
  return found
}

/** How large files were when they were last looked at. */
async function sizesOf(git: OwnGit, index: string, paths: string[]): Promise<Map<string, number>> {
  const sizes = new Map<string, number>()
  for (const some of portionsOf(paths)) {
    const said = await git.ask(['ls-files', '--debug', '-z', '--', ...some], { index })
    const text = said?.output.toString() ?? ''
    for (const [, path, size] of text.matchAll(/([^\0]+)\0 {2}ctime:.*\n(?:.*\n){3} {2}size: (\d+).*\n/g))
      sizes.set(path!, Number(size))
  }
  return sizes
}
