/** Other programs of the computer, started for the person: found by name, without our secrets, and never waited for. */
import { spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import { posix, win32 } from 'node:path'
import type { Clock } from '#core/clock.ts'
import { withoutTerminals } from './handedDown.ts'

export type Environment = Readonly<Record<string, string | undefined>>

const ours = /^(ridavuz_|npm_|node_options$)/i
const secretName = /token|secret|passw|credential|(api|access|private)_?key/i

/** The environment for a program that is none of ours: without our settings, and without whatever names a secret. */
export function environmentForOthers(environment: Environment): Record<string, string> {
  const all = Object.entries(environment).filter((entry): entry is [string, string] => entry[1] !== undefined)
  const kept = all.filter(([name]) => !ours.test(name) && !secretName.test(name))
  // A secret of ours may stand in another variable too.
  const secrets = all.filter(([name, value]) => ours.test(name) && secretName.test(name) && value.length >= 8)
  return Object.fromEntries(kept.filter(([, value]) => !secrets.some(([, secret]) => value.includes(secret))))
}

/** The path of a command. Relative entries of PATH don't count: a folder must not choose what runs. */
export function findProgram(name: string, environment: Environment, system: string = process.platform): string | null {
  const path = system === 'win32' ? win32 : posix
  for (const folder of (environment['PATH'] ?? environment['Path'] ?? '').split(path.delimiter)) {
    if (!path.isAbsolute(folder)) continue
    const file = path.join(folder, name)
    try {
      accessSync(file, constants.X_OK)
      return file
    } catch {
      // The next folder may have it.
    }
  }
  return null
}

export type Outcome = 'missing' | 'failed' | 'started'

/** Starts a program. 'started' when it ended well, or still runs after a moment: some live as long as what they opened. */
export type StartProgram = (name: string, given: string[], options?: { verbatim?: boolean }) => Promise<Outcome>

const momentMs = 2_500

export function createProgramStarter(environment: Environment, system: string, clock: Clock): StartProgram {
  return (name, given, { verbatim = false } = {}) =>
    new Promise((done) => {
      const file = findProgram(name, environment, system)
      if (!file) return done('missing')
      const child = spawn(file, given, {
        stdio: withoutTerminals(['ignore', 'ignore', 'ignore']),
        detached: true,
        env: environmentForOthers(environment),
        cwd: system === 'win32' ? undefined : '/',
        windowsVerbatimArguments: verbatim,
      })
      const cancel = clock.after(momentMs, () => done('started'))
      const end = (outcome: Outcome) => {
        cancel()
        done(outcome)
      }
      child.once('error', () => end('missing'))
      child.once('exit', (code) => end(code === 0 ? 'started' : 'failed'))
      child.unref()
    })
}
