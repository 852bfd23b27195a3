/** Whether the computer runs on its battery, and keeping it from going to sleep. */
import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Clock, systemClock } from '#core/clock.ts'
import { createSignal, type Off } from '#core/signal.ts'
import type { Power, Unsupported } from '#desktop/shell.ts'
import { type Environment, environmentForOthers, findProgram } from './programs.ts'

export interface PowerNeeds {
  clock?: Clock
  system?: string
  environment?: Environment
  /** Where Linux tells of batteries and mains. */
  supplies?: string
  /** There when the system's own manager runs, without which nothing keeps a Linux computer awake. */
  manager?: string
}

/** Plugging in is no urgent news, and each reading asks the hardware. */
const readingMs = 10_000

export function createPower(needs: PowerNeeds = {}): Power {
  const { clock = systemClock, system = process.platform, environment = process.env } = needs
  const { supplies = '/sys/class/power_supply', manager = '/run/systemd/system' } = needs
  const changed = createSignal<[boolean]>()
  let known: boolean | Unsupported = 'unsupported'
  let readAt = Number.NEGATIVE_INFINITY
  let cancel: Off | null = null

  function read(): boolean | Unsupported {
    if (clock.elapsed() - readAt < readingMs) return known
    readAt = clock.elapsed()
    known = system === 'linux' ? readSupplies(supplies) : 'unsupported'
    return known
  }

  /** Reads again and again, but only while somebody listens. */
  function watch(before: boolean | Unsupported) {
    if (before === 'unsupported') return
    cancel = clock.after(readingMs, () => {
      cancel = null
      if (changed.listeners === 0) return
      const now = read()
      watch(now)
      if (now !== before && now !== 'unsupported') changed.tell(now)
    })
  }

  return {
    get onBattery() {
      return read()
    },
    onBatteryChange(hear) {
      const off = changed.on(hear)
      if (!cancel) watch(read())
      return off
    },
    preventSuspension(reason) {
      const inhibit = system === 'linux' && existsSync(manager) && findProgram('systemd-inhibit', environment, system)
      const cat = inhibit && findProgram('cat', environment, system)
      if (!inhibit || !cat) return 'unsupported'
      const given = ['--what=idle:sleep', '--mode=block', '--who=Ridavuz', `--why=${reason}`, cat]
      // It keeps the computer awake while `cat` reads, which ends with us, however we end.
      const child: ChildProcess = spawn(inhibit, given, {
        stdio: ['pipe', 'ignore', 'ignore'],
        env: environmentForOthers(environment),
        cwd: '/',
      })
      child.on('error', () => {})
      child.stdin?.on('error', () => {})
      child.unref()
      ;(child.stdin as unknown as { unref?(): void } | null)?.unref?.()
      return () => void child.stdin?.end()
    },
  }
}

/** On battery: one that feeds the computer, and no mains that does. */
function readSupplies(folder: string): boolean | Unsupported {
  const field = (supply: string, name: string) => {
    try {
      return readFileSync(join(folder, supply, name), 'utf8').trim()
    } catch {
      return ''
    }
  }
  let names: string[]
  try {
    names = readdirSync(folder)
  } catch {
    return 'unsupported'
  }
  // A mouse or headset has a battery too.
  const own = names.filter((name) => field(name, 'scope') !== 'Device')
  if (own.some((name) => field(name, 'type') !== 'Battery' && field(name, 'online') === '1')) return false
  return own.some((name) => field(name, 'type') === 'Battery' && field(name, 'status') === 'Discharging')
}
