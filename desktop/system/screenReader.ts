/** Whether a screen reader runs. On Linux it says so itself, on the bus of the session; elsewhere nobody can be asked. */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { createSignal, type Listen, type Off } from '#core/signal.ts'
import { type Environment, environmentForOthers, findProgram } from './programs.ts'

export interface ScreenReader {
  /** Null as long as nobody has told. */
  now(): boolean | null
  onChange: Listen<[runs: boolean]>
  /** Answers how to stop. */
  watch(): Off
}

const place = '--session --dest org.a11y.Bus --object-path /org/a11y/bus'
const question = 'org.freedesktop.DBus.Properties.Get org.a11y.Status ScreenReaderEnabled'

/** Listens first, so that no change falls between. `cat` ends with us, however we end, and the listener with it. */
const script = `gdbus monitor ${place} & gdbus call --timeout 5 ${place} --method ${question}; cat; kill $!`

const said = /^\(<(true|false)>,\)$|'ScreenReaderEnabled': <(true|false)>/

/** Without one, asking would start a bus that nobody ends. */
const hasBus = ({ DBUS_SESSION_BUS_ADDRESS: address, XDG_RUNTIME_DIR: folder }: Environment) =>
  Boolean(address) || (folder !== undefined && existsSync(join(folder, 'bus')))

export function createScreenReader(environment: Environment, system: string = process.platform): ScreenReader {
  const changed = createSignal<[boolean]>()
  let runs: boolean | null = null

  function hear(line: string) {
    const found = said.exec(line)
    if (!found) return
    const now = (found[1] ?? found[2]) === 'true'
    if (now === runs) return
    runs = now
    changed.tell(now)
  }

  return {
    now: () => runs,
    onChange: changed.on,
    watch() {
      if (system !== 'linux' || !hasBus(environment) || !findProgram('gdbus', environment, system)) return () => {}
      const child = spawn('/bin/sh', ['-c', script], {
        stdio: ['pipe', 'pipe', 'ignore'],
        env: environmentForOthers(environment),
        cwd: '/',
      })
      child.on('error', () => {})
      child.stdin.on('error', () => {})
      createInterface(child.stdout).on('line', hear)
      return () => void child.stdin.end()
    },
  }
}
