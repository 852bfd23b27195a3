/**
 * Which Engine holds the person's account for a window: the window's own when this run looks after it, otherwise one
 * that is there for the account alone, made when somebody signs in. All Engines know the same account, so as long as
 * another window's can speak for it, that one need not run.
 */
import { join } from 'node:path'
import type { ShellWindow } from '#desktop/shell.ts'
import { makePrivateFolder } from '#main/files/files.ts'
import { createLastPerson } from '#main/state/lastPerson.ts'
import type { EngineNeeds } from './needs.ts'
import { createEngineSupervisor, type EngineSupervisor } from './supervisor.ts'

export interface AccountWindow {
  readonly window: Pick<ShellWindow, 'closed'>
  readonly engine: EngineSupervisor | null
}

export interface AccountEngineNeeds extends EngineNeeds {
  windows(): Iterable<{
    readonly window: Pick<ShellWindow, 'closed' | 'visible' | 'minimized'>
    readonly engine: EngineSupervisor | null
  }>
  /** No account Engine is ever made, as when recorded work is played back. */
  never: boolean
  isQuitting(): boolean
  broadcastHostState(): void
  updateHealthPauses(): void
}

const patienceMs = 15_000

/** Between two starts that fail. */
const retryMs = 60_000

export function createAccountEngine(needs: AccountEngineNeeds) {
  const folder = join(needs.userData, 'account', 'runtime')
  let own: EngineSupervisor | null = null
  let planned = false

  /**
   * The Engine that knows who is signed in. None means that nobody can tell at this moment, as while an Engine starts
   * again; it never means that the person has signed out.
   */
  function accountEngineFor({ engine }: Pick<AccountWindow, 'engine'>): EngineSupervisor | null {
    if (isOurs(engine)) return engine
    if (isOurs(own)) return own
    if (isComing(engine)) return null
    const open = [...needs.windows()].filter(({ window }) => !window.closed)
    // The account is kept fresh only where somebody looks.
    const seen = open.filter(({ window }) => window.visible && !window.minimized)
    const other = [...seen, ...open].find((one) => isOurs(one.engine))
    const isEnough = other ? seen.length === 0 || seen.includes(other) : open.length === 0
    if (!isEnough && !open.some((one) => isComing(one.engine))) bringUp()
    return other?.engine ?? null
  }

  const isOurs = (engine: EngineSupervisor | null) => engine?.mode.kind === 'launch' && engine.launched

  const isComing = (engine: EngineSupervisor | null) =>
    engine?.mode.kind === 'launch' && (engine.view.state === 'starting' || engine.view.state === 'reconnecting')

  const hasFailed = () => own?.view.state === 'unavailable'

  /** Starts the account's own Engine when somebody was signed in as that was last known. */
  function bringUp() {
    const isThere = own && own.view.state !== 'stopped' && !hasFailed()
    if (planned || isThere || needs.never || needs.isQuitting()) return
    if (createLastPerson(needs).get() === null) return
    planned = true
    // Who asks may be in the middle of telling a window its state.
    if (!hasFailed()) return queueMicrotask(begin)
    // No window shows it, so nobody else could try again.
    needs.clock.after(retryMs, begin)
  }

  function begin() {
    planned = false
    if (needs.isQuitting()) return
    if (hasFailed()) return own?.retry()
    if (own && own.view.state !== 'stopped') return
    try {
      own = create()
      own.start()
      needs.updateHealthPauses()
    } catch (error) {
      needs.services.logError('account engine', error)
    }
  }

  function create() {
    makePrivateFolder(folder)
    const engine = createEngineSupervisor({ kind: 'launch', workspace: folder }, needs)
    engine.onChange(needs.broadcastHostState)
    return engine
  }

  function choose({ engine }: AccountWindow) {
    // One that another run started is ready without being ours: it is no place for an account.
    const foreign = engine?.view.state === 'ready' && !engine.launched
    if (engine?.mode.kind === 'launch' && !foreign && engine.view.state !== 'stopped') return engine
    if (own?.view.state === 'stopped') own = null
    if (!own && !needs.never) own = create()
    return own
  }

  /** The Engine for a sign-in from this window, ready to use; null when there is none within 15 s. */
  async function ensureAccountEngine(window: AccountWindow): Promise<EngineSupervisor | null> {
    if (needs.isQuitting() || window.window.closed) return null
    let engine: EngineSupervisor | null = null
    try {
      engine = choose(window)
    } catch (error) {
      needs.services.logError('account engine', error)
    }
    if (!engine) return null
    engine.retry()
    engine.start()
    needs.updateHealthPauses()
    if (!(await isReady(engine)) || needs.isQuitting() || window.window.closed) return null
    if (accountEngineFor(window) === engine) return engine
    return engine !== own && engine === window.engine && !engine.launched ? ensureAccountEngine(window) : null
  }

  const isReady = (engine: EngineSupervisor) =>
    new Promise<boolean>((done) => {
      const end = (ready: boolean) => {
        off()
        cancel()
        done(ready)
      }
      const look = () => {
        const { state } = engine.view
        if (state === 'ready') end(true)
        if (state === 'unavailable' || state === 'stopped') end(false)
      }
      const off = engine.onChange(look)
      const cancel = needs.clock.after(patienceMs, () => end(false))
      look()
    })

  return {
    folder,
    current: () => own,
    /** Looks after the one that a killed run left. */
    takeOver() {
      own ??= create()
      own.start('left')
    },
    accountEngineFor,
    ensureAccountEngine,
    forget() {
      own = null
    },
  }
}
