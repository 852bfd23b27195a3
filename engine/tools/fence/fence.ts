/**
 * What an agent may not reach, whatever it uses: tools that look into files, searches and commands go by the same rules.
 * They bind agents only; the person's own pages show them all of their files.
 */
import { existsSync } from 'node:fs'
import { dirname, isAbsolute, join, parse, sep } from 'node:path'
import { PROTECTED_DENY_GLOBS, SANDBOX_OVERLAY_PATH } from '#core/sandbox/overlay.ts'
import type { Bounds } from '#engine/agent/provider.ts'
import type { Posture } from '#engine/records.ts'
import { followedByGit, storesOfGit } from '#engine/run/repository.ts'
import { foldersAround, isFolder, isInside, type Reach } from '#engine/run/sandbox.ts'
import { type Inside, PathRefused } from '#engine/workspace/paths.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { findCovered, mountedPlaces } from './closed.ts'
import { createGlobs, type Rule } from './globs.ts'
import { lookAtRepository } from './repository.ts'
import { type FolderRules, readRules } from './rules.ts'

export interface Fence {
  /** The folder, without what is off limits. */
  readonly inside: Inside
  readonly isTrusted: boolean
  /** The person lets the agent do whatever they can do themselves. */
  readonly isFree: boolean
  readonly rules: FolderRules
  readonly bounds: Bounds | null
  /** Whether what stands in that file, or has stood there, is not for agents. From the folder, and it may be gone. */
  isSecret(path: string): boolean
  /** The whole disk, without what is off limits: only to read what the person has named. */
  disk(): Promise<Inside>
  /** How far a command reaches now. */
  reach(signal: AbortSignal): Promise<Reach>
}

export class OffLimits extends PathRefused {
  /** In a few words, for the person. */
  readonly reason: string
  constructor(message: string, reason = 'off limits for agents') {
    super('closed', message)
    this.reason = reason
  }
}

/** Each is a mount. With more of them a command begins late, and soon not at all. */
const mostClosed = 800

export async function enterFenced(
  workspaces: Workspaces,
  folder: string,
  posture: Posture,
  bounds: Bounds | null = null,
): Promise<Fence> {
  const { files, run } = workspaces
  const open = await workspaces.enter(folder)
  const { root } = open
  const [isTrusted, rules] = await Promise.all([workspaces.isTrusted(root), readRules(open, files)])
  const isFree = posture === 'full_access' && isTrusted
  const hidden = run.hiddenFrom(root, isFree)

  const protectedOnes = PROTECTED_DENY_GLOBS.map((pattern) => protectedRule(pattern, run.home))
  const denied = rules.deny.flatMap((pattern) => rulesFor(pattern, root, run.home))
  const all = createGlobs([...protectedOnes, ...denied])
  /** All but the `.env.*`: most of those are samples, which everybody has who has the repository. */
  const secrets = createGlobs([...protectedOnes.filter(({ pattern }) => !pattern.endsWith('.*')), ...denied])
  const readOnly = rules.read_only.map((path) => placeOf(path, root, run.home))
  const mine = bounds?.writable?.map((path) => join(root, path))
  const stores = bounds ? storesOfGit(root) : []
  const ofGit = once(async () => followedByGit(root, run.home))
  const committed = once(() => lookAtRepository(workspaces, root))
  const isClosed = async (path: string, toChange = false) =>
    secrets.covers(path) || (all.covers(path) && (toChange || !(await (await committed()).isAsCommitted(path))))
  // Conversations without a project work inside of a place that is hidden from all others.
  const isHidden = (name: string, within: string) => hidden.some((one) => isInside(name, one) && !isInside(within, one))

  async function findIn(within: Inside, path: string, mayBeNew = false) {
    const place = await within.find(path, mayBeNew)
    for (const name of new Set([place.real, join(within.root, place.path)])) {
      if (isHidden(name, within.root) || (!isFree && (await isClosed(name, mayBeNew)))) {
        throw new OffLimits(`${place.path} is off limits for agents.`)
      }
      if (mayBeNew && stores.some((one) => isInside(name, one))) {
        throw new OffLimits(`${place.path} is git’s: the person looks through all changes together, and commits them.`)
      }
      if (mayBeNew && mine && !mine.some((one) => isInside(name, one))) {
        const open = bounds!.writable!.join(', ')
        throw new OffLimits(`${place.path} isn’t yours to change: that is ${open}.`, 'another agent’s part')
      }
      if (mayBeNew && !isFree && readOnly.some((one) => isInside(name, one))) {
        throw new OffLimits(
          `${place.path} is only there to be read: ${SANDBOX_OVERLAY_PATH} says so.`,
          'only there to be read',
        )
      }
      if (mayBeNew && !isFree && (await ofGit()).some((one) => isInside(name, one))) {
        throw new OffLimits(`${place.path} is what git runs or goes by when the person commits. Ask them to change it.`)
      }
    }
    return place
  }

  /** Also for who may do everything. */
  async function reach(signal: AbortSignal): Promise<Reach> {
    const given = await usualReach(signal)
    if (!bounds) return given
    const shut = { ...given, readOnly: [...(given.readOnly ?? []), ...stores] }
    if (!mine) return shut
    return { ...shut, profile: isFree ? 'workspace' : given.profile, readWrite: mine, onlyReadWrite: true }
  }

  async function usualReach(signal: AbortSignal): Promise<Reach> {
    // Elsewhere nothing keeps commands in.
    if (process.platform !== 'linux') return isFree ? { profile: 'off' } : {}
    // What lies in here is theirs to change already.
    const isApart = (place: string) => !isInside(place, root) && !isInside(root, place)
    const shown = (await workspaces.shown(root)).filter(isApart)
    if (isFree) return { profile: 'off', shown }
    // Beside the folder lie others of the person's projects, and above it may be the rest of this one.
    const around = foldersAround(root, isInside(root, run.home) ? run.home : dirname(root))
    const elsewhere = denied.map(beginningOf).filter((place) => !isInside(place, root))
    const except = mountedPlaces()
    const looks = [
      findCovered(root, all, { signal }),
      ...around.map((one) => findCovered(one, all, { signal, except, depth: 2 })),
      ...elsewhere.map((one) => findCovered(one, all, { signal, except })),
    ]
    const found = [...new Set((await Promise.all(looks)).flat())].filter((path) => !holdsPython(path))
    const closed: string[] = []
    for (const path of found) if (await isClosed(path)) closed.push(path)
    if (closed.length > mostClosed) {
      throw new OffLimits(
        `${closed.length} files are off limits here, too many to run a command beside them. Let ${SANDBOX_OVERLAY_PATH} name their folder instead.`,
        'too many files are off limits',
      )
    }
    const folders = [...closed, ...hidden.filter((place) => place !== root && isInside(place, root))].filter(isFolder)
    const profile = rules.extends === 'off' ? 'workspace' : rules.extends
    const inHere = (path: string) => path !== root && isInside(path, root)
    return {
      profile,
      shown,
      network: !rules.restrict_network,
      closed,
      named: folders.length ? (await committed()).oneIn(folders) : [],
      readOnly: [
        ...found.filter((path) => !closed.includes(path)),
        ...readOnly,
        // Else a command could write itself other rules.
        join(root, SANDBOX_OVERLAY_PATH),
      ].filter(inHere),
      readWrite:
        profile === 'read-only' ? rules.read_write.map((path) => placeOf(path, root, run.home)).filter(inHere) : [],
      fixed: [...closed.filter(createGlobs(denied.filter(isBoundToPlace)).covers), join(root, SANDBOX_OVERLAY_PATH)],
    }
  }

  const fenced = (within: Inside): Inside => ({
    ...within,
    find: (path, mayBeNew) => findIn(within, path, mayBeNew),
  })
  const disk = async () => fenced(await workspaces.enter(parse(root).root))
  const isSecret = (path: string) => isHidden(join(root, path), root) || (!isFree && all.covers(join(root, path)))

  return { inside: fenced(open), isSecret, disk, isTrusted, isFree, rules, bounds, reach }
}

/** Some call the folder so in which Python keeps a project's packages. Without it nothing of the project runs. */
const holdsPython = (path: string) => existsSync(join(path, 'pyvenv.cfg'))

/** "~/.ssh" is that very place, ".env" one of that name anywhere. */
const protectedRule = (pattern: string, home: string): Rule =>
  pattern.startsWith('~/') ? { from: home, pattern: pattern.slice(2) } : { from: sep, pattern: `**/${pattern}` }

const isWild = (name: string) => /[*?[{\\]/.test(name)

/** The last place that all of what it covers lies in. */
function beginningOf({ from, pattern }: Rule): string {
  const names = pattern.split('/')
  const wild = names.findIndex(isWild)
  return join(from, ...names.slice(0, wild < 0 ? names.length : wild))
}

/** A name without a slash counts at any depth. With one at its beginning it may mean the disk or the folder: so both. */
function rulesFor(given: string, root: string, home: string): Rule[] {
  let pattern = given.trim().replace(/^(\.\/+)+/, '')
  if (/^[./]*$/.test(pattern)) return []
  if (pattern.startsWith('~/')) return [{ from: home, pattern: pattern.slice(2) }]
  if (pattern.startsWith('/')) {
    const isOnDisk = !isWild(pattern.split('/').find(Boolean)!)
    return [root, ...(isOnDisk ? [sep] : [])].map((from) => ({ from, pattern }))
  }
  let from = root
  for (; pattern.startsWith('../'); pattern = pattern.slice(3)) from = dirname(from)
  return [{ from, pattern: /\/./.test(pattern) ? pattern : `**/${pattern}` }]
}

/** What it covers is known by the folders around it, so they must stay where they are. */
const isBoundToPlace = ({ pattern }: Rule) => !pattern.startsWith('**/')

const placeOf = (path: string, root: string, home: string) =>
  path.startsWith('~/') ? join(home, path.slice(2)) : isAbsolute(path) ? path : join(root, path)

function once<T>(work: () => Promise<T>): () => Promise<T> {
  let result: Promise<T> | undefined
  return () => (result ??= work())
}
