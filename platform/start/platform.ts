/**
 * The platform as a program of its own: `platform.js [--port 4321] [--file data.json]`. It says where it listens and runs
 * until it is told to end, or until the program that started it and holds a channel to it is gone.
 */
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { startPlatform } from '#platform/platform.ts'

const { port = '0', file } = parseArgs({ options: { port: { type: 'string' }, file: { type: 'string' } } }).values

try {
  const look = fileURLToPath(new URL('look', import.meta.url))
  const platform = await startPlatform({ port: Number(port), file, look })
  process.on('disconnect', () => process.exit(0))
  console.log(`Platform listening on ${platform.url}`)
  process.send?.(platform.url)
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException
  console.error(code === 'EADDRINUSE' ? `Port ${port} is taken.` : `The platform could not start: ${message}`)
  process.exit(1)
}
