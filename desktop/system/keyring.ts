/**
 * The one key that the application keeps in the system's keyring. The keyring's library blocks its thread for as long as
 * the keyring is silent, and not even a worker could be ended then, so it runs in a process of its own.
 */
import { spawn } from 'node:child_process'
import { createRequire } from 'node:module'
import { environmentForOthers, type Environment } from './programs.ts'

/** Answers the key, made now if there is none. Rejects when there is no keyring, or it stays locked. */
export type ReadKey = () => Promise<Uint8Array>

/** Somebody may be asked for the keyring's password. */
const longestMs = 120_000

/**
 * Without the option for Linux the library would fall back, silently, to a store that a restart empties. The key is read
 * again after it was written: only what really lies there may lock anything.
 */
const program = `
const { Entry } = require(process.argv[1])
const entry = new Entry(process.argv[2], 'storage key', { linux: { store: 'secret-service' } })
const made = require('node:crypto').randomBytes(32).toString('base64')
if (entry.getPassword() === null) entry.setPassword(made)
process.stdout.write(entry.getPassword() ?? '')
`

export function createKeyReader(service: string, environment: Environment = process.env): ReadKey {
  return () =>
    new Promise((done, failed) => {
      const library = createRequire(import.meta.url).resolve('@napi-rs/keyring')
      const child = spawn(process.execPath, ['-e', program, library, service], {
        env: environmentForOthers(environment),
        stdio: ['ignore', 'pipe', 'pipe'],
        timeout: longestMs,
        killSignal: 'SIGKILL',
        windowsHide: true,
      })
      const kill = () => child.kill('SIGKILL')
      process.once('exit', kill)
      let text = ''
      let words = ''
      child.stdout.setEncoding('utf8').on('data', (more: string) => {
        text += more
      })
      child.stderr.setEncoding('utf8').on('data', (more: string) => {
        words += more
      })
      child.once('error', failed)
      child.once('close', (code) => {
        process.off('exit', kill)
        const key = Buffer.from(text, 'base64')
        if (code === 0 && key.length === 32) done(key)
        else failed(new Error(/^Error: (.*)$/m.exec(words)?.[1] ?? 'The keyring gave no key.'))
      })
    })
}
