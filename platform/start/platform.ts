/**
 * The platform as a program of its own: `platform.js [--port 4321] [--folder data] [--engine program] [--settings file]
 * [--marketplace folder]`. It says where it listens and runs until it is told to end, or until the program that started it
 * and holds a channel to it is gone.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { systemClock } from '#core/clock.ts'
import { platformTokenPrefix } from '#core/secrets/redact.ts'
import { createLaunch } from '#platform/computers/machine.ts'
import { createRunTask } from '#platform/computers/sandbox.ts'
import { startPlatform } from '#platform/platform.ts'
import { secretIn } from '#platform/store/secretFile.ts'

const text = { type: 'string' } as const
const { port = '0', ...given } = parseArgs({
  options: { port: text, folder: text, engine: text, settings: text, marketplace: text },
}).values

/** Programs find it in this file, which no cloud computer sees. */
const entryOf = (folder: string) =>
  secretIn(
    join(folder, 'entry'),
    () => `${platformTokenPrefix}_entry_${randomBytes(32).toString('base64url')}`,
  ).toString()

try {
  const { folder = null, engine, settings = null, marketplace = null } = given
  const about = { settings, environment: process.env, clock: systemClock, log: console.error }
  const launch = engine ? await createLaunch({ program: engine, ...about }) : null
  const run = engine ? await createRunTask(process.env) : null
  const look = fileURLToPath(new URL('look', import.meta.url))
  const entry = folder && entryOf(folder)
  const shops = process.env.RIDAVUZ_SHOPS_DOMAIN?.trim() || null
  const platform = await startPlatform({ port: Number(port), folder, launch, run, look, entry, marketplace, shops })
  const end = () => void platform.stop().finally(() => process.exit(0))
  process.on('disconnect', end)
  process.on('SIGTERM', end)
  console.log(`Platform listening on ${platform.url}`)
  process.send?.(platform.url)
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException
  const why = code === 'SQLITE_BUSY' ? 'Another one uses this folder.' : message
  console.error(code === 'EADDRINUSE' ? `Port ${port} is taken.` : `The platform could not start: ${why}`)
  process.exit(1)
}
