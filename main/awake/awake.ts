/** Keeps the computer awake while an Engine works, as far as the person wants that. */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import { RunningThread } from '#core/engine/threads.ts'
import { read } from '#core/records/open.ts'
import { KeepAwakePrefs } from '#core/records/preferences.ts'
import type { Off } from '#core/signal.ts'
import type { Shell } from '#desktop/shell.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Send } from '#main/engine/send.ts'
import { readEngineList } from '#main/engine/work.ts'
import { createPrefFile } from '#main/prefs/prefFile.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface KeepAwakeNeeds {
  shell: Pick<Shell, 'app' | 'power'>
  clock: Clock
  send: Send
  userData: string
  engines: { allEngines(): Pick<EngineSupervisor, 'connection'>[] }
}

export type KeepAwake = ReturnType<typeof createKeepAwake>

const soonMs = 1_500
const whileAwakeMs = 15_000
const whileIdleMs = 60_000

/**
 * One timer drives it: a look ends by planning the next, until quitting or a system without
 * support sets `over`. While a look runs no timer waits, and `looking` tells pokes so.
 */
export function createKeepAwake(needs: KeepAwakeNeeds) {
  const { shell, clock } = needs
  const prefs = createPrefFile(join(needs.userData, 'keep-awake.json'), KeepAwakePrefs, { on: true, battery: true })
  /** Lets the computer sleep again. */
  let release: Off | null = null
  let cancel: Off = () => {}
  let looking = false
  let lookAgain = false
  /** The application ends, or the system offers no way. */
  let over = false

  const isWanted = () => {
    const { on, battery } = prefs.read()
    return on && (battery || shell.power.onBattery !== true)
  }

  /** Whether a conversation works that doesn't wait for the person; null when an Engine didn't say. */
  async function isAnyoneWorking(): Promise<boolean | null> {
    const lists = await Promise.all(
      needs.engines.allEngines().map(async (engine) => {
        const connection = engine.connection()
        return connection ? readEngineList(connection, '/v1/threads/running', 'threads', needs) : []
      }),
    )
    // One working thread settles it, even when another Engine failed to answer. An Engine without
    // a connection gives an empty list, so it counts as idle and not as unknown.
    if (lists.some((list) => list?.some(isWorking))) return true
    return lists.includes(null) ? null : false
  }

  async function look() {
    looking = true
    // Cleared before the asking, so that a poke during it is still there when the next look is
    // planned.
    lookAgain = false
    // An Engine that is too busy to answer goes on with what it did.
    const working = isWanted() && ((await isAnyoneWorking()) ?? release !== null)
    looking = false
    // Quitting may have come during the asking; going on would take a new hold that nobody
    // releases.
    if (over) return
    // The wish is read again, since the preference or the power source may have changed during the
    // asking.
    if (!working || !isWanted()) letSleep()
    else if (!release) {
      const held = shell.power.preventSuspension('Ridavuz is working')
      if (held === 'unsupported') {
        // With this set and nothing planned, no poke brings another look.
        over = true
        return
      }
      release = held
    }
    plan(lookAgain ? soonMs : release ? whileAwakeMs : whileIdleMs)
  }

  function plan(ms: number) {
    // At most one timer waits. Pokes at 0 and 1,000 ms give a single look, at 2,500 ms.
    cancel()
    cancel = clock.after(ms, () => void look())
  }

  function letSleep() {
    release?.()
    release = null
  }

  /** Something may have changed: looks soon. */
  function pokeKeepAwake() {
    if (looking) lookAgain = true
    else if (!over) plan(soonMs)
  }

  function writeKeepAwake(next: KeepAwakePrefs): KeepAwakePrefs {
    const written = prefs.write(next)
    pokeKeepAwake()
    return written
  }

  return {
    readKeepAwake: prefs.read,
    writeKeepAwake,
    pokeKeepAwake,
    initKeepAwake() {
      shell.power.onBatteryChange(pokeKeepAwake)
      shell.app.onWillQuit(() => {
        over = true
        cancel()
        letSleep()
      })
      pokeKeepAwake()
    },
    handlers: {
      'vl:keep-awake-get': prefs.read,
      'vl:keep-awake-set': (_, next) => writeKeepAwake(next),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

/**
 * A thread without a count, or one for which `read` gives nothing, counts as working; one with a
 * count of 1 waits for the person.
 */
const isWorking = (thread: unknown) => !read(RunningThread, thread)?.pending_attention_count
