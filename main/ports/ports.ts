/**
 * Which ports the programs of a window listen on: those started in its terminals, and those of its Engine.
 *
 *   family.ts      which processes these are
 *   thisComputer.ts   what the system tells, by linux.ts, mac.ts and windows.ts
 *   listeners.ts   what a page gets
 */
import { realpath } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { PortsAnswer } from '#core/records/terminals.ts'
import type { Environment } from '#main/run/run.ts'
import type { TerminalPlace } from '#main/terminals/places.ts'
import type { Terminals } from '#main/terminals/terminals.ts'
import type { WindowContext } from '#main/windows/context.ts'
import type { Computer, Socket } from './computer.ts'
import { findFamily } from './family.ts'
import { buildListeners } from './listeners.ts'
import { thisComputer } from './thisComputer.ts'

export interface PortsNeeds {
  clock: Clock
  environment: Environment
  system: NodeJS.Platform
  terminals: Pick<Terminals, 'terminalPlace' | 'terminalShells' | 'gitWorktreePaths'>
  /** What stands for the real one. */
  computer?: Computer
}

export function createPorts(needs: PortsNeeds) {
  const { terminals } = needs
  const computer = needs.computer ?? thisComputer(needs)
  const running = new WeakMap<WindowContext, Map<string | null, Promise<PortsAnswer>>>()
  /** The worktrees of a window's repository, as long as its programs work in the same folders: git takes its time. */
  const worktrees = new WeakMap<WindowContext, { of: string; paths: Promise<string[]> }>()

  async function listListeningPorts(window: WindowContext, named: string | null): Promise<PortsAnswer> {
    if (!computer) return { kind: 'unavailable' }
    const place = await terminals.terminalPlace(window, named)
    if (!place) return { kind: 'no_folder' }
    const roots = { shells: terminals.terminalShells(window), engine: window.engine?.pid ?? null }
    const nothing = { kind: 'listening' as const, listeners: [] }
    if (roots.shells.length === 0 && roots.engine === null) return nothing
    const childrenOf = await computer.families()
    if (!childrenOf) return { kind: 'unavailable' }
    const family = findFamily(roots, childrenOf)
    if (family.size === 0) return nothing
    // Until a program has begun, its process still holds what the one that starts it listens on: the Engine, or this one.
    const starters = [process.pid, ...(roots.engine === null ? [] : [roots.engine])]
    const all = await computer.sockets([...family.keys(), ...starters])
    if (!all) return { kind: 'unavailable' }
    const theirs = new Set(all.filter(({ pid }) => starters.includes(pid)).map(endpointOf))
    const sockets = all.filter((socket) => !theirs.has(endpointOf(socket)))

    const ofEngine = [...new Set(sockets.map(({ pid }) => pid))].filter((pid) => family.get(pid)?.from === 'engine')
    const folders = ofEngine.length ? await placesOf(window, place, await computer.folders(ofEngine)) : new Map()
    const isHere = (pid: number) => {
      const origin = family.get(pid)!
      return (origin.from === 'terminal' ? origin.place : folders.get(pid)) === place.place
    }
    return { kind: 'listening', listeners: buildListeners(sockets, family, place.place, isHere) }
  }

  /** To which place each of the Engine's programs belongs, by the folder in which it works. */
  async function placesOf(window: WindowContext, place: TerminalPlace, folders: ReadonlyMap<number, string>) {
    const real = await Promise.all(
      [...folders].map(async ([pid, folder]) => [pid, await realpath(folder).catch(() => folder)] as const),
    )
    const of = [place.root, ...new Set(real.map(([, folder]) => folder))].sort().join('\0')
    let known = worktrees.get(window)
    if (known?.of !== of) worktrees.set(window, (known = { of, paths: terminals.gitWorktreePaths(window) }))
    const paths = await known.paths
    return new Map(real.map(([pid, folder]) => [pid, placeOf(folder, place, paths)]))
  }

  /** Pages ask again and again; equal questions share one look. */
  function askOnce(window: WindowContext, named: string | null): Promise<PortsAnswer> {
    const asked = running.get(window) ?? new Map<string | null, Promise<PortsAnswer>>()
    running.set(window, asked)
    const same = asked.get(named)
    if (same) return same
    const answer = listListeningPorts(window, named)
      .catch(() => ({ kind: 'unavailable' as const }))
      .finally(() => asked.delete(named))
    asked.set(named, answer)
    return answer
  }

  return { handlers: { 'vl:ports-list': askOnce } satisfies Partial<Handlers<WindowContext>> }
}

const endpointOf = ({ address, port }: Socket) => `${address}:${port}`

const isIn = (folder: string, path: string) => path === folder || path.startsWith(folder + sep)

/** Null when it works for none of the window's places. */
export function placeOf(folder: string, { root, place }: TerminalPlace, worktrees: readonly string[]): string | null {
  const managed = join(root, '.ridavuz', 'worktrees')
  const [worktree] = worktrees.filter((path) => isIn(path, folder)).sort((one, other) => other.length - one.length)
  // A worktree inside the folder that isn't the one asked for belongs to neither.
  const isAnother = worktree && worktree !== place && worktree !== root && isIn(root, worktree)
  if (isAnother && !isIn(managed, worktree)) return null
  const within = worktree && worktree !== root ? worktree : folder
  if (isIn(place, within) && place !== root) return place
  if (!isIn(root, within)) return null
  const [name] = isIn(managed, within) ? relative(managed, within).split(sep) : []
  return name ? join(managed, name) : root
}
