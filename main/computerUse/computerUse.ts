/**
 * The agent at the person's own screen, mouse and keyboard: whether they want that, and what they say while it goes on.
 *
 *   readiness.ts    what this computer has of what it needs        pluginSync.ts   the plugin by which Engines reach it
 *   runtime.ts      where its parts lie                            legacy.ts       what an older helper has left
 *   bridge.ts       who does the work: `bridge/`, loaded once it is on
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ComputerUseControl, ComputerUsePermission, ComputerUseState } from '#core/records/computerUse.ts'
import { z } from '#core/schema.ts'
import { createSignal } from '#core/signal.ts'
import type { Shell } from '#desktop/shell.ts'
import { removeFile } from '#main/files/files.ts'
import { createPrefFile } from '#main/prefs/prefFile.ts'
import type { Environment } from '#main/run/run.ts'
import type { Redaction } from '#main/secrets/redaction.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import type { ComputerUseBridge, ComputerUseBridgeStatus, CreateBridgeServer } from './bridge.ts'
import { cleanLegacyComputerUse, type LegacyNeeds } from './legacy.ts'
import { createPluginSync, findComputerUsePluginSource, type PluginSyncNeeds } from './pluginSync.ts'
import { checkComputerUseReadiness, type ComputerUseReadiness, openComputerUsePermission } from './readiness.ts'
import { bridgeModule, computerUseSocketPath, findAccessibilityHelper, findComputerUseRuntime } from './runtime.ts'

/**
 * `isEnabled` is left out because the service answers it from its own choice, and `resources`
 * because it comes from `build.resources`. Without `loadBridge` the module is imported from its
 * path.
 */
export interface ComputerUseNeeds extends Omit<PluginSyncNeeds, 'isEnabled'>, Omit<LegacyNeeds, 'resources'> {
  shell: { outside: Pick<Shell['outside'], 'openUrl'> }
  texts: Pick<HostTexts, 'hostTranslate'>
  secrets: Pick<Redaction, 'registerSecret'>
  loadBridge?(module: string): Promise<{ createBridgeServer?: unknown }>
}

export type ComputerUse = ReturnType<typeof createComputerUse>

const unavailable = 'Computer Use runtime is unavailable.'

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/**
 * The choice file says what is wanted; `bridge`, `lastStatus`, `lastReadiness` and `lastError`
 * hold what has come of it. A change writes the choice, queues a step that starts or stops the
 * bridge, looks at the computer again and then syncs the Engines. Listeners get a state built anew
 * from all of these.
 */
export function createComputerUse(needs: ComputerUseNeeds) {
  const { userData, system, environment, texts, logError, loadBridge = (module) => import(module) } = needs
  const choice = createPrefFile(join(userData, 'computer-use', 'settings.json'), z.object({ enabled: z.boolean() }), {
    enabled: false,
  })
  const change = createSignal<[state: ComputerUseState]>()
  // 32 random bytes, new for each service and not written to disk here. It is registered as a
  // secret before any Engine or bridge can get it.
  const ownKey = randomBytes(32).toString('hex')
  /** An Engine that a killed host has left knows the key of that one. */
  const keys = new Set([ownKey])
  needs.secrets.registerSecret(ownKey)
  let bridge: ComputerUseBridge | null = null
  let settled: Promise<void> = Promise.resolve()
  let lastStatus: ComputerUseBridgeStatus | null = null
  let lastReadiness: ComputerUseReadiness | null = null
  let lastError: string | null = null

  const isEnabled = () => choice.read().enabled
  const { watchEngineForComputerUse, syncComputerUseOnAllEngines } = createPluginSync({ ...needs, isEnabled })
  const runtime = () => findComputerUseRuntime(needs)
  const helper = () => findAccessibilityHelper(needs, runtime())

  async function look(): Promise<ComputerUseReadiness> {
    lastReadiness = await checkComputerUseReadiness({ system, environment, runtime: runtime(), helper: helper() })
    return lastReadiness
  }

  function stateFrom(readiness: ComputerUseReadiness): ComputerUseState {
    const enabled = isEnabled()
    // The live status comes first. `lastStatus` serves while `bridge` is null though the choice is
    // on, as when the host ends and the bridge is still stopping. With the choice off there is no
    // status at all, so the mode is 'off' and the sessions are empty even before the bridge has
    // ended.
    const status = enabled ? (bridge?.status() ?? lastStatus) : null
    const running = status?.running ?? false
    return {
      ...readiness,
      ...{ enabled, running, error: lastError },
      mode: enabled ? (running ? status!.mode : 'stopped') : 'off',
      cleanupPending: status?.cleanupPending ?? false,
      sessions: status?.sessions ?? [],
      pendingConsent: status?.pendingConsent ?? null,
    }
  }

  /** Before anybody has looked nothing is known of this computer. */
  const unseen = (): ComputerUseReadiness => ({
    platform: (['darwin', 'win32', 'linux'] as const).find((one) => one === system) ?? 'other',
    available: runtime() !== null,
    permissions: { accessibility: 'unknown', screenRecording: 'unknown' },
    checks: [],
  })

  // Doesn't look at the computer again: it takes the readiness last found.
  // `publishComputerUseState` is the way to a fresh one.
  const readComputerUseState = () => stateFrom(lastReadiness ?? unseen())

  function tell(): ComputerUseState {
    const state = readComputerUseState()
    change.tell(state)
    return state
  }

  async function publishComputerUseState(): Promise<ComputerUseState> {
    await look()
    return tell()
  }

  async function createBridge(): Promise<ComputerUseBridge> {
    const folder = runtime()
    // What is thrown here and below ends in `startComputerUseBridge`, which turns it into the
    // state's `error`.
    if (folder === null) throw new Error(unavailable)
    // As a file URL, because `import` would take the drive letter of a Windows path for a URL
    // scheme.
    const { createBridgeServer } = await loadBridge(pathToFileURL(bridgeModule(folder)).href)
    if (typeof createBridgeServer !== 'function') throw new Error('Computer Use bridge module is invalid.')
    return (createBridgeServer as CreateBridgeServer)({
      socketPath: computerUseSocketPath(needs, userData),
      // Asks the set at each call, so a key accepted after the start gets in too.
      mayEnter: (key) => keys.has(key),
      // The status is kept before listeners are told, since `tell` may need it while `bridge`
      // isn't assigned yet.
      onStateChange(status) {
        lastStatus = status
        tell()
      },
      ...{ environment, hostTranslate: texts.hostTranslate, logError },
    })
  }

  async function startComputerUseBridge() {
    try {
      // Whatever it says of itself while it begins is heard.
      bridge ??= await createBridge()
      // Runs even when a bridge is there already: enabling twice starts the same one twice, and
      // its `start` then just gives its status.
      lastStatus = await bridge.start()
      lastError = null
    } catch (error) {
      // Dropped, so that the next enabling creates a new one.
      bridge = null
      lastStatus = null
      lastError = messageOf(error)
      logError('Computer Use bridge start', error)
    }
  }

  async function stopComputerUseBridge() {
    const last = bridge
    // Cleared before the wait, so that a control or an answer to a question no longer reaches a
    // bridge that is ending.
    bridge = null
    try {
      await last?.stop()
    } catch (error) {
      logError('Computer Use bridge stop', error)
    }
    // After the wait, because the bridge still tells of itself while it stops and would set this
    // again.
    lastStatus = null
    // Also after a stop that failed. On Windows the socket is a named pipe, with no file to
    // remove.
    if (last && system !== 'win32') removeFile(last.socketPath)
  }

  /** One after the other, for all bridges share a socket: each goes by the choice of its moment. */
  function settleBridge(isWanted = isEnabled): Promise<void> {
    // `isWanted` is asked when the step's turn comes, not when it is queued. Off and on in one go
    // make two steps that both read "on": the bridge is started twice and not stopped. A rejected
    // step would make the later ones be skipped, so both ways catch what the bridge throws.
    settled = settled.then(() => (isWanted() ? startComputerUseBridge() : stopComputerUseBridge()))
    return settled
  }

  async function setComputerUseEnabled(enabled: boolean): Promise<ComputerUseState> {
    lastError = null
    // Written before the step is queued, for the step reads it.
    choice.write({ enabled })
    await settleBridge()
    await publishComputerUseState()
    // When the person wants it to end, that comes first.
    await syncComputerUseOnAllEngines()
    // Read again, since the bridge may have told something new during the sync.
    return readComputerUseState()
  }

  // 'stop' ends the use for the running turns but leaves the bridge listening; 'revoke' also
  // forgets which programs were allowed.
  const ways: Record<ComputerUseControl, 'pause' | 'resume' | 'stopControl' | 'revokeAll'> = {
    ...{ pause: 'pause', resume: 'resume', stop: 'stopControl', revoke: 'revokeAll' },
  }

  return {
    onComputerUseChange: change.on,
    readComputerUseState,
    refreshComputerUseState: publishComputerUseState,
    setComputerUseEnabled,
    watchEngineForComputerUse,

    async initComputerUse(): Promise<void> {
      await cleanLegacyComputerUse({ ...needs, resources: needs.build.resources })
      // With the choice off not even a stop is queued, and no bridge module is loaded.
      if (isEnabled()) await settleBridge()
      await publishComputerUseState()
    },

    async controlComputerUse(action: ComputerUseControl): Promise<ComputerUseState> {
      // Without a bridge the action is dropped without an error, and the caller gets a fresh
      // state.
      if (!bridge || !isEnabled()) return publishComputerUseState()
      lastError = null
      try {
        lastStatus = await bridge[ways[action]]()
      } catch (error) {
        lastError = messageOf(error)
        logError(`Computer Use control (${action})`, error)
      }
      return tell()
    },

    async respondComputerUseConsent(id: string, allow: boolean): Promise<ComputerUseState> {
      // The bridge compares the id with its open question, so an answer that comes too late
      // changes nothing.
      if (bridge && isEnabled()) lastStatus = bridge.respondConsent(id, allow).state
      return tell()
    },

    async requestComputerUsePermission(target: ComputerUsePermission): Promise<ComputerUseState> {
      await openComputerUsePermission(target, { system, helper: helper(), open: needs.shell.outside.openUrl })
      return publishComputerUseState()
    },

    /** The host ends. */
    async stopComputerUse(): Promise<void> {
      // Stops the bridge but leaves the choice file alone, so the next `initComputerUse` starts it
      // again if it was on.
      await settleBridge(() => false)
      if (lastReadiness) tell()
    },

    /** The key that an Engine of an earlier host shows. */
    acceptComputerUseKey(key: string) {
      // Registered as a secret before it opens anything. It is kept in memory only, and accepting
      // it twice makes no difference to the set.
      needs.secrets.registerSecret(key)
      keys.add(key)
    },

    computerUseEngineEnv(): Environment {
      // Without the plugin an Engine has no use for the rest, so it gets neither socket nor key.
      const plugin = findComputerUsePluginSource(needs)
      if (plugin === null) return {}
      const own = helper()
      return {
        // Only what is the same as this gets to know the others.
        RIDAVUZ_CU_PLUGIN_DIR: plugin,
        RIDAVUZ_CU_APP_SOCKET: computerUseSocketPath(needs, userData),
        RIDAVUZ_CU_BRIDGE_TOKEN: ownKey,
        ...(own !== null && { RIDAVUZ_CU_HELPER_BIN: own }),
      }
    },
  }
}
