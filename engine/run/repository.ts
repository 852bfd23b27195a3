/**
 * What a command may change of git. It can add, commit, merge and rebase, in worktrees too, whose repository lies
 * elsewhere. But whatever names a program that git starts by itself stays as it is: the person commits and pushes outside
 * of the sandbox, and there nothing may run that a command has put in their way.
 */
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { withoutLinks } from './held.ts'
import { makeHarmless } from './newRepository.ts'
import { read } from './ordinary.ts'
import { foldersAround, type GitReach, isInside, type Reach, real } from './sandbox.ts'

export interface GitVisit extends GitReach {
  /** Once the program has ended. */
  leave(): void
}

const nothing: GitVisit = { open: [], shut: [], leave() {} }

interface Found {
  folder: string
  /** The person's own settings. */
  common: string
  open: string[]
  shut: string[]
}

/** Folders in the folder can be repositories as well, down to this depth. */
const deepest = 2
const mostFolders = 300

/**
 * By these a repository says that its settings lie elsewhere, or that it has more of them. Where there is none a command
 * could write one, so meanwhile it has one that says nothing new.
 */
const placeholders: Partial<Record<string, string>> = { commondir: '.\n', 'config.worktree': '' }

export function createGitGuard(home: string) {
  /** How many commands rely on each file that is only there for them. */
  const users = new Map<string, number>()
  /** Other commands that began earlier must leave alone what is the person's by now. */
  const settled = new Map<string, number | null>()

  function give(path: string) {
    const left = users.get(path)! - 1
    users.set(path, left)
    if (left) return
    users.delete(path)
    withoutLinks(path, (at) => rmSync(at, { force: true }))
  }

  return {
    /** For a command that begins in the folder. */
    enter(folder: string, { profile, readWrite = [] }: Pick<Reach, 'profile' | 'readWrite'>): GitVisit {
      if (profile === 'off' || (profile === 'read-only' && !readWrite.length)) return nothing
      const tops = repositoriesIn(folder)
      const before = new Map(tops.filter(hasSettings).map((top) => [top, identityOf(top)]))
      for (const top of settled.keys()) if (isInside(top, folder) && !before.has(top)) settled.delete(top)
      const { open, shut } = gitReach(folder, tops, home)
      const made = shut.filter((path) => read(path) === placeholders[basename(path)])
      for (const path of made) users.set(path, (users.get(path) ?? 0) + 1)
      return {
        open,
        shut,
        leave() {
          for (const path of made.splice(0)) give(path)
          for (const top of repositoriesIn(folder)) {
            // One can also be put in the place of another, with the folder around that moved away.
            const identity = identityOf(top)
            if ([before, settled].some((known) => known.get(top) === identity) || !hasSettings(top)) continue
            settled.set(top, identity)
            settle(join(top, '.git'), folder)
          }
        },
      }
    },
  }
}

/** A repository that a command has begun. */
function settle(git: string, folder: string) {
  const own = placeOf(git)
  try {
    if (own && isInside(own, folder)) withoutLinks(join(own, 'config'), (config) => makeHarmless(dirname(config)))
  } catch {
    // It is none, or the command has ended in the middle of it.
  }
}

const hasSettings = (top: string) => existsSync(join(placeOf(join(top, '.git')) ?? top, 'config'))

const identityOf = (top: string) => lstatSync(join(top, '.git'), { throwIfNoEntry: false })?.ino ?? null

/** Where a repository really lies: a file can say so in place of the folder. */
function placeOf(git: string): string | null {
  try {
    if (lstatSync(git).isDirectory()) return git
    const [, to] = /^gitdir: (.+)$/m.exec(read(git)) ?? []
    return realpathSync(to ? resolve(dirname(git), to) : git)
  } catch {
    return null
  }
}

/** Where the repositories in a folder keep what they know. */
export const storesOfGit = (folder: string): string[] =>
  repositoriesIn(folder).flatMap((top) => {
    const git = join(top, '.git')
    const own = placeOf(git)
    return own ? [git, own, commonOf(git, own) ?? own] : []
  })

/** For programs that only look. */
export function gitAtRest(folder: string): GitVisit {
  const git = join(folder, '.git')
  const own = placeOf(git)
  if (own === git) return { ...nothing, open: [git], shut: ['config', 'hooks'].map((name) => join(git, name)) }
  const common = own && commonOf(git, own)
  return common ? { ...nothing, shut: [common] } : nothing
}

function gitReach(folder: string, tops: readonly string[], home: string): GitReach {
  const personal = join(home, '.gitconfig')
  const found: Found = { folder, common: read(personal), open: [], shut: [] }
  if (isInside(personal, folder)) found.shut.push(personal, join(home, '.config/git'))
  for (const top of tops) {
    const git = join(top, '.git')
    const own = placeOf(git)
    if (!own) continue
    // A folder in its place would be another repository, with settings of its own.
    if (own !== git) found.shut.push(git)
    if (isInside(own, folder)) guard(own, top, found)
    else openWorktree(git, own, found)
  }
  return found
}

function repositoriesIn(folder: string): string[] {
  const all: string[] = []
  let level = [folder]
  for (let depth = 0, looked = 0; depth <= deepest; depth++) {
    const next: string[] = []
    for (const at of level) {
      if (++looked > mostFolders) return all
      const entries = list(at)
      if (entries.some(({ name }) => name === '.git')) all.push(at)
      for (const entry of entries) {
        if (entry.isDirectory() && !['.git', 'node_modules'].includes(entry.name)) next.push(join(at, entry.name))
      }
    }
    level = next
  }
  return all
}

/** A repository that lies in the folder, with those of its modules. */
function guard(git: string, top: string, found: Found) {
  const { folder, open, shut } = found
  const [config, hooks] = [join(git, 'config'), join(git, 'hooks')]
  // Not by what else makes it a repository: a command could take that away, and the next one bring it back.
  if (!existsSync(config)) return
  make(hooks, mkdirSync)
  // A link can't be kept from being replaced.
  if ([config, hooks].some(isLink)) return void shut.push(git)
  const settings = read(config)
  open.push(git)
  shut.push(hooks, config, ...named(settings, git, top, found))
  shutSettings(git, shut)
  // With a folder around what is shut moved away, others could be made in its place.
  const worktrees = join(git, 'worktrees')
  if (!isLink(worktrees)) open.push(worktrees)
  for (const { name } of foldersIn(worktrees)) {
    const own = join(worktrees, name)
    shutSettings(own, shut)
    const there = read(join(own, 'gitdir')).trim()
    if (isInside(there, folder) && existsSync(there)) shut.push(there)
  }
  for (const module of modulesIn(join(git, 'modules'))) {
    open.push(...foldersAround(module, git))
    guard(module, top, found)
  }
}

function shutSettings(git: string, shut: string[]) {
  for (const [name, text = ''] of Object.entries(placeholders)) {
    make(join(git, name), (path) => writeFileSync(path, text, { flag: 'wx' }))
  }
  shut.push(...[...Object.keys(placeholders), 'gitdir'].map((name) => join(git, name)).filter(existsSync))
}

/** What isn't there can't be shut. Where it can't be made, no command of the same person can make it either. */
function make(path: string, how: (path: string) => unknown) {
  try {
    withoutLinks(path, (at) => existsSync(at) || how(at))
  } catch {}
}

/** A name can hold slashes, and a module modules of its own. */
function modulesIn(folder: string): string[] {
  return foldersIn(folder).flatMap(({ name }) => {
    const at = join(folder, name)
    return existsSync(join(at, 'config')) ? [at] : modulesIn(at)
  })
}

/** What all worktrees of a repository write to. */
const shared = ['objects', 'refs', 'logs', 'packed-refs', 'reftable', 'lfs', 'worktrees']

/**
 * What a worktree shares with all others of its repository. `git`: the file by which it says where its own part lies. Null
 * unless that part names it in turn.
 */
function commonOf(git: string, own: string): string | null {
  try {
    const common = realpathSync(resolve(own, read(join(own, 'commondir')).trim()))
    const isMeant = dirname(own) === join(common, 'worktrees') && realpathSync(read(join(own, 'gitdir')).trim()) === git
    return isMeant ? common : null
  } catch {
    // It leads nowhere, and git says so too.
    return null
  }
}

/** All that a command in a worktree needs to change of its repository. */
function openWorktree(git: string, own: string, found: Found) {
  const { open, shut } = found
  const common = commonOf(git, own)
  if (!common) return
  try {
    const all = join(common, 'worktrees')
    make(join(common, 'hooks'), mkdirSync)
    // To take a reference away git writes beside what lies there. The main checkout's own part of it stays as it is.
    open.push(common, all)
    const rest = list(common).filter(({ name }) => !shared.includes(name) && !name.endsWith('.lock'))
    const others = list(all).filter(({ name }) => name !== basename(own))
    shut.push(...rest.map(({ name }) => join(common, name)), ...others.map(({ name }) => join(all, name)))
    const settings = read(join(common, 'config'))
    shut.push(...named(settings, common, dirname(git), found))
    for (const one of [common, own]) shutSettings(one, shut)
  } catch {
    // Somebody removes it at this moment.
  }
}

/** Where the settings have more of them, and where hooks lie, if a command could write there. */
function named(settings: string, git: string, top: string, { folder, common, open }: Found): string[] {
  const places = placesIn(`${common}\n${settings}`, git, top)
  const [root = folder] = real(folder)
  const leadsOut = (path: string) => real(path).some((place) => !isInside(place, root))
  const inReach = places
    .filter(({ path }) => isInside(path, folder) && !isInside(git, path) && path !== top)
    .filter(({ path }) => ![path, ...foldersAround(path, folder)].some(leadsOut))
  // A new worktree lacks what its repository doesn't keep. Git sees no empty folders.
  for (const { path, isHooks } of inReach) {
    if (isHooks) for (const at of [path, ...foldersAround(path, folder)].reverse()) make(at, mkdirSync)
  }
  const there = inReach.map(({ path }) => path).filter(existsSync)
  // With a folder around them moved away, others could be made in their place.
  open.push(...there.flatMap((path) => foldersAround(path, folder)).filter((around) => around !== folder))
  return there
}

function placesIn(settings: string, git: string, top: string) {
  const lines = settings.matchAll(/^\s*(path|hookspath)\s*=\s*"?([^"\n]*?)"?\s*$/gim)
  return [...lines].map(([, name, value]) => {
    const isHooks = name!.toLowerCase() === 'hookspath'
    return { isHooks, path: resolve(isHooks ? top : git, value!.replace(/^~(?=\/)/, homedir())) }
  })
}

/**
 * Where the repositories in a folder have hooks and settings among their files. Git follows them when the person commits,
 * so no tool changes them either, nor makes them where they are missing.
 */
export function followedByGit(folder: string, home: string): string[] {
  const personal = read(join(home, '.gitconfig'))
  return repositoriesIn(folder).flatMap((top) => {
    const git = join(top, '.git')
    const own = placeOf(git)
    const common = own && (commonOf(git, own) ?? own)
    if (!common) return []
    const places = placesIn(`${personal}\n${read(join(common, 'config'))}`, common, top).map(({ path }) => path)
    return places.filter((path) => path !== top).flatMap((path) => [path, ...real(path)])
  })
}

function list(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return []
  }
}

const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true

/** Without links: a command could let one lead to what it may not change. */
const foldersIn = (folder: string) => (isLink(folder) ? [] : list(folder).filter((entry) => entry.isDirectory()))
