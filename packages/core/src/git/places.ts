/**
 * Where a repository lies, and whether git may work there. Git believes all that a repository says of itself, and writes
 * through every link in there. Host and Engine bring the disk.
 */
import type { WorktreeEntry } from '#core/records/worktrees.ts'
import { gitWithoutCleaning } from './options.ts'
import { parseWorktreePorcelain } from './worktrees.ts'

interface Found {
  isDirectory(): boolean
  isFile(): boolean
}

interface Entry extends Found {
  name: string
  isSocket(): boolean
  isSymbolicLink(): boolean
}

export interface GitDisk {
  /** As `node:fs/promises` has them. */
  disk: {
    readdir(folder: string, options: { withFileTypes: true }): Promise<Entry[]>
    stat(path: string): Promise<Found>
    realpath(path: string): Promise<string>
    mkdir(folder: string, options: { recursive: true }): Promise<unknown>
    appendFile(path: string, text: string, options: { flag: number }): Promise<void>
    constants: Record<'O_WRONLY' | 'O_APPEND' | 'O_CREAT' | 'O_NOFOLLOW' | 'O_NONBLOCK', number>
  }
  /** As `node:path` has them. */
  path: { resolve(...parts: string[]): string; dirname(path: string): string }
  /** Rejects where there is no ordinary file. */
  read(path: string): Promise<string>
}

export interface GitPlace {
  /** What belongs to this checkout alone. */
  own: string
  /** What all worktrees share. */
  shared: string
  /** The top of the files; null for a repository without any. */
  files: string | null
}

const notOne = 'fatal: not a git repository'

/** Folders in there, by what they hold. */
type Kind = 'repository' | 'repositories' | 'info' | 'other'
const kinds: Partial<Record<string, Kind>> = { info: 'info', modules: 'repositories', worktrees: 'repositories' }
/** Git never writes there, and people have links to what they share. What is stored is named by its content. */
const leftAlone: Partial<Record<Kind, readonly string[]>> = {
  repository: ['hooks', 'objects', '.ridavuz'],
  info: ['exclude', 'attributes'],
}

const codeOf = (error: { code?: string }) => error.code ?? ''

export function createGitPlaces({ disk, path: { resolve, dirname }, read: readFile }: GitDisk) {
  const { O_WRONLY, O_APPEND, O_CREAT, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = disk.constants
  const read = (path: string) => readFile(path).catch(() => '')
  const real = (path: string) => disk.realpath(path).catch(() => path)

  async function kindOf(path: string): Promise<'file' | 'folder' | 'other' | null> {
    const found = await disk.stat(path).catch(() => null)
    return found && (found.isFile() ? 'file' : found.isDirectory() ? 'folder' : 'other')
  }

  /** The top of the repository that a folder belongs to. Looked for here, to tell "none" from "git is missing". */
  async function repositoryOf(folder: string): Promise<string | null> {
    for (let at = folder; ; at = dirname(at)) {
      // A file leads elsewhere: there the folder is a worktree or a module.
      const git = resolve(at, '.git')
      const kind = await kindOf(git)
      if (kind === 'file' || (kind === 'folder' && (await kindOf(resolve(git, 'HEAD'))))) return at
      if (dirname(at) === at) return null
    }
  }

  /** Where git keeps what belongs to a folder: what is the folder's own, and what all worktrees share. */
  async function gitFoldersOf(folder: string): Promise<{ own: string; shared: string }> {
    const git = resolve((await repositoryOf(folder)) ?? folder, '.git')
    const [, elsewhere] = /^gitdir: (.*)/.exec(await read(git)) ?? []
    const own = elsewhere ? resolve(git, '..', elsewhere.trim()) : git
    return { own, shared: resolve(own, (await read(resolve(own, 'commondir'))).trim()) }
  }

  const isSame = async (one: string, other: string) => one === other || (await real(one)) === (await real(other))

  /**
   * Where git works for a folder, by what it writes when asked with `gitFind`. In words for the person where that isn't
   * the repository around the folder: its settings can name other files, and a folder can pass for a repository itself.
   * Without trust it isn't that of another folder either.
   */
  async function placeOf(folder: string, found: string, isTrusted: boolean): Promise<GitPlace | string> {
    const [own, shared, files = null, ...rest] = found.split('\n').slice(0, -1)
    if (!own || !shared) return notOne
    if (rest.length) return 'The name of this folder has more than one line.'
    const around = await repositoryOf(folder)
    // Asked from where it lies itself, its files are elsewhere, and lead back.
    const isThere = await isSame(folder, own)
    if (isThere && files === null && around === null) return { own, shared, files }
    const top = isThere ? files : around
    if (top === null || !(await isSame(own, (await gitFoldersOf(top)).own))) return notOne
    if (files !== null && !(await isSame(files, top))) return `This repository has its files elsewhere, in ${files}.`
    if (!isTrusted && (await isOfAnother(resolve(top, '.git'), own, shared))) {
      return 'The repository of this folder is that of another one.'
    }
    return { own, shared, files }
  }

  /** Whether a folder with another `.git` has this repository for its own. */
  async function isOfAnother(git: string, own: string, shared: string): Promise<boolean> {
    if (own === shared) return /[\\/]\.git$/.test(own) && !(await isSame(dirname(own), dirname(git)))
    if (!(await isSame(dirname(own), resolve(shared, 'worktrees')))) return true
    // Somebody may have moved the folder.
    const named = resolve(own, (await read(resolve(own, 'gitdir'))).trim())
    return !(await isSame(named, git)) && (await kindOf(named)) !== null
  }

  /** The first thing in there that git would follow elsewhere, or wait for without an end. */
  async function strayIn(folder: string, given: Kind): Promise<string | null> {
    const all = await disk.readdir(folder, { withFileTypes: true }).catch(codeOf)
    // Git needs no list to find its files.
    if (typeof all === 'string') return ['ENOENT', 'ENOTDIR'].includes(all) ? null : `${folder} can’t be looked into`
    // The name of a module can have slashes.
    const kind = given === 'repositories' && all.some(({ name }) => name === 'HEAD') ? 'repository' : given
    const entries = all.filter(({ name }) => !leftAlone[kind]?.includes(name))
    const stray = entries.find((entry) => !entry.isFile() && !entry.isDirectory() && !entry.isSocket())
    if (stray) return `${resolve(folder, stray.name)} is ${stray.isSymbolicLink() ? 'a link' : 'no ordinary file'}`
    const kindOfInner = (name: string) =>
      (kind === 'repository' && kinds[name]) || (kind === 'repositories' ? kind : 'other')
    const inner = entries
      .filter((entry) => entry.isDirectory())
      .map(({ name }) => strayIn(resolve(folder, name), kindOfInner(name)))
    // A clean-up writes there, by names that anybody knows.
    if (kind === 'repository') inner.push(strayIn(resolve(folder, 'objects/info'), 'other'))
    return (await Promise.all(inner)).find((found) => found !== null) ?? null
  }

  return {
    repositoryOf,
    gitFoldersOf,
    placeOf,

    /** Reads what `git worktree list --porcelain` has written for a folder. None where its repository is another's. */
    async worktreesOf(folder: string, listed: string): Promise<WorktreeEntry[]> {
      const top = await repositoryOf(folder)
      const { own, shared } = await gitFoldersOf(folder)
      if (top === null || (await isOfAnother(resolve(top, '.git'), await real(own), await real(shared)))) return []
      const [first = '', path = ''] = /^worktree (.*)/.exec(listed) ?? []
      // Where a repository lies elsewhere, git takes that place for its first folder.
      const isElsewhere = own === shared && (await isSame(path, shared))
      return parseWorktreePorcelain(isElsewhere ? listed.replace(first, () => `worktree ${top}`) : listed)
    },

    /**
     * Why git must not write into a repository, in words for the person; null when it may. A command of the agent can
     * leave a link there, to a file that only the person may write.
     */
    async obstacleIn({ own, shared }: GitPlace): Promise<string | null> {
      const found = (await strayIn(shared, 'repository')) ?? (own === shared ? null : await strayIn(own, 'repository'))
      return found && `${found}. Git might write elsewhere through it: remove it, then try again.`
    },

    /**
     * Stand before a command that writes there. Where a part of what is stored is that of another repository, a clean-up
     * would delete all that this one doesn't need.
     */
    async optionsIn({ shared }: Pick<GitPlace, 'shared'>): Promise<readonly string[]> {
      const objects = resolve(shared, 'objects')
      const stored = await disk.readdir(objects, { withFileTypes: true }).catch(() => [])
      const isElsewhere = (await real(objects)) !== resolve(await real(shared), 'objects')
      return isElsewhere || stored.some((entry) => entry.isSymbolicLink()) ? gitWithoutCleaning : []
    },

    /** Keeps what is ours out of what git says of a repository's folders. Where that can't be, git tells of it. */
    async hide({ shared }: Pick<GitPlace, 'shared'>, pattern: string) {
      const file = resolve(shared, 'info/exclude')
      const text = await read(file)
      if (text.split('\n').some((line) => line.trim() === pattern)) return
      const line = `${text && !text.endsWith('\n') ? '\n' : ''}${pattern}\n`
      await disk.mkdir(dirname(file), { recursive: true }).catch(() => {})
      await disk
        .appendFile(file, line, { flag: O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK })
        .catch(() => {})
    },
  }
}
