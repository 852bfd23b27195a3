/**
 * The person's own terminals: shells in a window's folder or one of its worktrees. They belong to the window and live only
 * in memory. No running program ends because nobody looks at it: only closing its terminal, its window or the application
 * does that, and they ask first.
 *
 *   flow.ts      output on its way to the page
 *   command.ts   which program runs
 *   places.ts    where it may begin
 */
import { userInfo } from 'node:os'
import { sep } from 'node:path'
import type { Handlers, WindowInvocation } from '#core/channels/types.ts'
import { type Clock, pause } from '#core/clock.ts'
import {
  TERMINAL_LIMITS,
  type TerminalAttachment,
  type TerminalOpenResult,
  type TerminalProfile,
  type TerminalSize,
  type TerminalSummary,
} from '#core/records/terminals.ts'
import { isExecutableFile } from '#main/engine/executable.ts'
import { findFamily } from '#main/ports/family.ts'
import { thisComputer } from '#main/ports/thisComputer.ts'
import { loadPty } from '#main/run/pty.ts'
import type { PtyProgram, StartInPty } from '#main/run/ptyProgram.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { chooseShell, type Computer, profileCommand } from './command.ts'
import { terminalEnvironment } from './environment.ts'
import { createFlow, type Flow } from './flow.ts'
import { createPlaces, type PlacesNeeds } from './places.ts'
import { createProfiles } from './profiles.ts'

export interface TerminalsNeeds extends PlacesNeeds {
  clock: Clock
  uuid(): string
  environment: Environment
  /** The person's home folder. */
  home: string
  system: NodeJS.Platform
  /** This process. */
  process: { on(event: 'exit', hear: () => void): unknown }
  /** What is shown is a recording: nothing may run. */
  replay: boolean
  logError(context: string, error: unknown): void
  load?(): Promise<StartInPty>
}

export type Terminals = ReturnType<typeof createTerminals>

interface Session {
  id: string
  serial: number
  window: WindowContext
  /** The window's folder when it was opened. */
  folder: string | null
  place: string
  size: TerminalSize
  profile: TerminalProfile | undefined
  program: PtyProgram
  flow: Flow
  isRunning: boolean
  exited: Promise<void>
  hangingUp: boolean
}

interface WindowTerminals {
  sessions: Map<string, Session>
  opened: number
}

const graceMs = 2000
/** A program that can't even be killed doesn't hold the application up. */
const stopLimitMs = 2 * graceMs

export function createTerminals(needs: TerminalsNeeds) {
  const { clock, environment, system, logError } = needs
  const places = createPlaces(needs)
  const listTerminalProfiles = createProfiles(needs)
  const computer = thisComputer(needs)
  const windows = new WeakMap<WindowContext, WindowTerminals>()
  /** Whose program hasn't ended yet, closed or not. */
  const live = new Set<Session>()
  let loading: Promise<StartInPty | null> | null = null

  needs.process.on('exit', () => {
    for (const { program } of live) program.kill()
  })

  function load() {
    loading ??= (needs.load ?? loadPty)().catch((error) => {
      logError('terminal module', error)
      return null
    })
    return loading
  }

  function terminalsOf(window: WindowContext): WindowTerminals {
    const known = windows.get(window)
    if (known) return known
    const own: WindowTerminals = { sessions: new Map(), opened: 0 }
    windows.set(window, own)
    const detachAll = () => {
      for (const { flow } of own.sessions.values()) flow.detach()
    }
    // A page that is gone reads nothing more, and would hold its programs up.
    window.window.page.onNavigationStart(({ main, sameDocument }) => main && !sameDocument && detachAll())
    window.window.page.onCrashed(detachAll)
    window.window.onClosed(() => {
      windows.delete(window)
      for (const session of own.sessions.values()) close(session)
    })
    return own
  }

  const isHere = ({ window, folder }: Session) => window.folder === folder

  const sessionsHere = (window: WindowContext) =>
    [...(windows.get(window)?.sessions.values() ?? [])].filter((session) => isHere(session))

  const find = (window: WindowContext, id: string) => sessionsHere(window).find((session) => session.id === id)

  /** Ends its program, gently first. */
  function hangUp(session: Session) {
    if (session.hangingUp || !session.isRunning) return
    session.hangingUp = true
    session.program.hangUp()
    const cancel = clock.after(graceMs, session.program.kill)
    void session.exited.then(cancel)
  }

  function close(session: Session) {
    windows.get(session.window)?.sessions.delete(session.id)
    session.flow.detach()
    hangUp(session)
  }

  /** The name of what runs in it. On another computer everything counts: nobody here can see what runs there. */
  const busyWith = ({ isRunning, profile, program }: Session) =>
    isRunning ? (profile?.name ?? program.busyWith) : null

  /** Whether a program needs that folder. One on another computer doesn't. */
  async function isFolderBusy(named: string) {
    const folder = needs.history.canonicalFolder(named) ?? named
    const isIn = (path: string) => (path + sep).startsWith(folder + sep)
    const busy = [...live].filter(({ profile, program }) => !profile && program.busyWith !== null)
    if (busy.length === 0 || busy.some(({ place }) => isIn(place))) return busy.length > 0
    // A terminal may have gone there since it began.
    const childrenOf = await computer?.families()
    if (!childrenOf) return false
    const shells = busy.map(({ program: { pid }, place }) => ({ pid, place }))
    const folders = await computer!.folders([...findFamily({ shells, engine: null }, childrenOf).keys()])
    return [...folders.values()].some(isIn)
  }

  /** A window that looks into another folder keeps what runs in this one; idle shells go. */
  function closeOtherFolderTerminals(window: WindowContext) {
    for (const session of windows.get(window)?.sessions.values() ?? []) {
      if (isHere(session)) continue
      if (busyWith(session) !== null) session.flow.detach()
      else close(session)
    }
  }

  const forShells = (): Computer => ({
    ...{ system, environment, isProgram: isExecutableFile },
    get loginShell() {
      try {
        return userInfo().shell ?? ''
      } catch {
        return ''
      }
    },
  })

  async function openTerminal(
    window: WindowContext,
    size: TerminalSize,
    named: string | null,
    expected: string | null,
    profile?: TerminalProfile,
  ): Promise<TerminalOpenResult> {
    const start = needs.replay ? null : await load()
    if (!start || window.window.closed) return { kind: 'unavailable' }
    if (window.folder !== expected) return { kind: 'target' }
    if (places.rootOf(window) === null) return { kind: 'no_folder' }
    const found = await places.terminalPlace(window, named)
    const command = profile ? profileCommand(profile, forShells()) : chooseShell(forShells())
    if (!found || !command || window.folder !== expected || window.window.closed) return { kind: 'target' }
    const own = terminalsOf(window)
    closeOtherFolderTerminals(window)
    if (sessionsHere(window).length >= TERMINAL_LIMITS.sessions) return { kind: 'limit' }

    const secrets = [window.engine?.connection()?.token, environment.RIDAVUZ_ENGINE_TOKEN?.trim()]
    let program: PtyProgram
    try {
      program = start(command.path, command.args, {
        ...{ folder: found.place, size },
        environment: terminalEnvironment(environment, secrets),
      })
    } catch (error) {
      logError('terminal spawn', error)
      return { kind: 'unavailable' }
    }
    const session = follow(program, { window, place: found.place, size, profile, serial: ++own.opened })
    own.sessions.set(session.id, session)
    return { kind: 'open', id: session.id, serial: session.serial, place: session.place }
  }

  function follow(
    program: PtyProgram,
    given: Pick<Session, 'window' | 'place' | 'size' | 'profile' | 'serial'>,
  ): Session {
    const { window } = given
    const id = needs.uuid()
    const { folder } = window
    const tell = (event: { kind: 'data'; data: string } | { kind: 'exit'; code: number }) => {
      if (window.folder === folder && !window.window.closed)
        window.window.page.push('vl:terminal-event', { id, ...event })
    }
    const flow = createFlow({
      clock,
      send: (data) => tell({ kind: 'data', data }),
      hold: (held) => {
        if (session.isRunning) held ? program.pause() : program.resume()
      },
    })
    const session: Session = {
      ...{ ...given, id, folder, program, flow, isRunning: true, hangingUp: false },
      exited: new Promise((done) =>
        program.onExit((code) => {
          session.isRunning = false
          live.delete(session)
          flow.flush()
          tell({ kind: 'exit', code })
          done()
        }),
      ),
    }
    live.add(session)
    program.onOutput(flow.take)
    return session
  }

  /** Completes when all have ended, or can't be ended. */
  async function stopAllTerminals(): Promise<void> {
    const all = [...live]
    for (const session of all) hangUp(session)
    if (all.length > 0) await Promise.race([Promise.all(all.map(({ exited }) => exited)), pause(clock, stopLimitMs)])
  }

  function attach(window: WindowContext, id: string): TerminalAttachment | null {
    const session = find(window, id)
    if (!session) return null
    const { isRunning, size, profile, flow, program } = session
    // It draws all anew when its terminal gets another size, and the page is about to tell the right one.
    if (isRunning && flow.isPatchy) program.resize({ ...size, rows: Math.max(1, size.rows - 1) })
    return { ...flow.attach(), size, running: isRunning, ...(profile && { profile }) }
  }

  /** A page that asks has just begun, and attaches what it shows. */
  function list(window: WindowContext): TerminalSummary[] {
    closeOtherFolderTerminals(window)
    return sessionsHere(window).map(({ id, serial, place, isRunning, profile, flow }) => {
      flow.detach()
      return { id, serial, place, running: isRunning, ...(profile && { profile }) }
    })
  }

  function write(window: WindowContext, id: string, text: string): boolean {
    const session = find(window, id)
    if (!session?.isRunning) return false
    session.program.write(text)
    return true
  }

  function resize(window: WindowContext, id: string, size: TerminalSize) {
    const session = find(window, id)
    if (!session?.isRunning) return
    session.size = size
    session.program.resize(size)
  }

  return {
    closeOtherFolderTerminals,
    stopAllTerminals,
    terminalPlace: places.terminalPlace,
    gitWorktreePaths: places.gitWorktreePaths,

    /** The shells of a window that run, and where they began. */
    terminalShells: (window: WindowContext) =>
      sessionsHere(window).flatMap(({ isRunning, program, place }) => (isRunning ? [{ pid: program.pid, place }] : [])),

    /** What runs in the terminals of this window, or of all: a shell that waits for a command is no program. */
    runningPrograms: (window: WindowContext | null) =>
      [...live]
        .filter((session) => (window === null || session.window === window) && !session.hangingUp)
        .flatMap((session) => busyWith(session) ?? []),

    handlers: {
      'vl:terminal-open': openTerminal,
      'vl:terminal-profiles': listTerminalProfiles,
      'vl:terminal-list': list,
      'vl:terminal-attach': attach,
      'vl:terminal-detach': (window, id) => find(window, id)?.flow.detach(),
      'vl:terminal-write': write,
      'vl:terminal-resize': resize,
      'vl:terminal-ack': (window, id, shown) => find(window, id)?.flow.acknowledge(shown),
      'vl:terminal-clear': (window, id) => find(window, id)?.flow.clear(),
      'vl:terminal-close'(window, id) {
        const session = find(window, id)
        if (session) close(session)
      },
      'vl:terminal-busy': (_, folder) => isFolderBusy(folder),
    } satisfies Handlers<WindowContext, Extract<WindowInvocation, `vl:terminal-${string}`>>,
  }
}
