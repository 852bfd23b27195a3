/** The keyring of a person who has unlocked it, for the programs of one place. */
import { execFileSync, spawn } from 'node:child_process'
import type { Place } from './place.ts'

/** Answers the environment in which it is found. It ends when the place is cleared. */
export async function startKeyring({ environment: env, root: cwd }: Place) {
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], { env, cwd, stdio: 'pipe' })
  const address = await new Promise<string>((told, failed) => {
    bus.once('error', failed).stdout.once('data', (line) => told(String(line).trim()))
  })
  const found = { DBUS_SESSION_BUS_ADDRESS: address }
  execFileSync('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    ...{ env: { ...env, ...found }, cwd, input: 'test' },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  return found
}
