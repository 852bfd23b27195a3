import { lstat, mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { gitUnquoted } from '#core/git/names.ts'
import { gitDiffOptions } from '#core/git/options.ts'
import { portionsOf } from '#engine/workspace/portions.ts'
import { readDiff } from '#engine/workspace/gitDiff.ts'
import { createWasThere, findLost, type LeftOut, lookAtLeftOut } from './leftOut.ts'
import { namesIn, type OwnGit } from './ownGit.ts'
import type { Beside } from './records.ts'

export interface Difference {
  path: string
  change: 'added' | 'modified' | 'deleted'
  /** Null where nobody can tell. A new file has none of these yet. */
  added: number | null
  removed: number | null
  diff: string | null
  /** Where a copy of the old file lies; null when there was none, or none can be had. Of a link it says where that led. */
  copy: string | null
  wasLink: boolean
  /** As it was. */
  executable: boolean
  /** Its rights then, where git would give it others. */
  mode: number | null
  /** Whether it can be run now, where that has changed. */
  runs: boolean | null
  /** Git leaves it out. */
  ignored: boolean
}

export interface Differences {
  files: Difference[]
  truncated: boolean
  beside?: Beside | null
}

interface Comparing {
  git: OwnGit
  /** How it was. */
  index: string
  before: {
    leftOut: LeftOut | null
    /** Files that the index doesn't hold as they were. */
    unkept: ReadonlyMap<string, string>
    ignored: ReadonlySet<string>
    modes: ReadonlyMap<string, number>
  }
  copies: string
  /** Whether a file that the index doesn't hold has changed. */
  isNew(name: string): Promise<boolean>
  largestFile: number
}

const mostChanged = 1000
const mostPatches = 8 * 1024 * 1024
/** A branch full of pictures would take as much room again, and the time to write them. */
const mostCopied = 200 * 1024 * 1024

/** Of a file that nobody has an old version of. */
const bare = {
  ...{ added: null, removed: null, diff: null, copy: null, wasLink: false },
  ...{ executable: false, mode: null, runs: null, ignored: false },
}

export async function readDifferences(comparing: Comparing): Promise<Differences | null> {
  const { git, index, before, copies, isNew, largestFile } = comparing
  const shape = ['--raw', '--numstat', '--patch', '-z', '--no-renames', '--ignore-submodules=all', '--relative']
  const [leftOut, compared, others] = await Promise.all([
    lookAtLeftOut(git, index),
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
  for (const { path, status, mode, now } of entries) {
    if (!(await isNew(path))) continue
    const { added = null, deleted = null } = counts.get(path) ?? {}
    const ignored = before.ignored.has(path)
    files.push({
      ...{ path, change: status === 'D' ? 'deleted' : 'modified', added, removed: deleted, copy: null, ignored },
      // Such a file is there for what is nobody else's to read.
      diff: ignored ? null : (texts.get(path) ?? null),
      ...{ wasLink: mode === link, executable: mode === '100755', mode: before.modes.get(path) ?? null },
      runs: mode !== now && isFile(mode) && isFile(now) ? now === '100755' : null,
    })
  }
  // Whoever changes what git ignores makes none of these files.
  const wasThere = before.leftOut ? createWasThere(before.leftOut) : () => false
  const isAdded = (path: string) => !before.unkept.has(path) && !wasThere(path)
  for (const path of namesIn(others.output)) if (isAdded(path)) files.push({ ...bare, path, change: 'added' })
  if (before.leftOut && leftOut) {
    const ignored = [...leftOut.small, ...leftOut.large.keys()].filter(isAdded)
    files.push(...ignored.map((path) => ({ ...bare, path, change: 'added' as const, ignored: true })))
  }
  const listed = new Set(files.map(({ path }) => path))
  for (const path of before.unkept.keys()) {
    if (listed.has(path) || !(await isNew(path))) continue
    const isThere = await lstat(join(git.folder, path)).catch(() => null)
    const ignored = before.leftOut?.large.has(path) === true
    files.push({ ...bare, path, change: isThere ? 'modified' : 'deleted', ignored })
  }
  const kept = files.slice(0, mostChanged)

  // Modules have no old text to go back to.
  const plain = new Set(entries.filter(({ mode }) => isFile(mode) || mode === link).map(({ path }) => path))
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
    // Of a link this writes where it leads, and makes none that could lead us there.
    const write = ['-c', 'core.symlinks=false', 'checkout-index', '--quiet', `--prefix=${copies}/`]
    await git.ask([...write, '--', ...some], { index })
  }
  for (const file of wanted) {
    const copy = join(copies, git.prefix, file.path)
    const stats = await lstat(copy).catch(() => null)
    // Where git keeps another form of a file than the one that lay here, there is no telling what that was.
    if (stats?.size === sizes.get(file.path)) file.copy = copy
    else file.diff = null
  }
  const beside = before.leftOut &&
    leftOut && {
      lost: findLost(git, before.leftOut, leftOut),
      ...(await changedFolders(git, before.leftOut, leftOut)),
    }
  return { files: kept, truncated: kept.length < files.length, beside }
}

const link = '120000'
const isFile = (mode: string) => mode.startsWith('100')

/** Those that have come and gone, as far as no file tells of them. */
async function changedFolders(git: OwnGit, leftOut: LeftOut, { folders: now }: LeftOut) {
  const before = leftOut.folders
  if (!before || !now) return {}
  const wasThere = createWasThere(leftOut)
  const isThere = async (name: string) =>
    (await lstat(join(git.folder, name)).catch(() => null))?.isDirectory() === true
  const gone: string[] = []
  for (const name of before) if (!now.has(name) && !(await isThere(name))) gone.push(name)
  return { gone, made: [...now].filter((name) => !before.has(name) && !wasThere(name)) }
}

/** First a line for each file, ":old-mode new-mode old-id new-id letter", and its path. */
function readRaw(output: Buffer) {
  const entries: { path: string; status: string; mode: string; now: string }[] = []
  let at = 0
  while (output[at] === 58) {
    const middle = output.indexOf(0, at)
    const end = output.indexOf(0, middle + 1)
    if (end < 0) break
    const [mode = '', now = '', , , status = ''] = output.toString('utf8', at + 1, middle).split(' ')
    // Files that are in conflict come once more, as what they are now.
    const path = output.toString('utf8', middle + 1, end)
    if (status !== 'U') entries.push({ path, status, mode, now })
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
