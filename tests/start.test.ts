import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { placeForTest } from './helpers/forTest.ts'
import { until } from './helpers/processes.ts'

test('without a display, "npm start" leaves a picture of its window, and a signal to npm ends it all', async () => {
  const place = placeForTest()
  const npm = spawn('npm', ['start', '--', place.folder], {
    cwd: fileURLToPath(new URL('..', import.meta.url)),
    env: place.environment,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [npm.stdout, npm.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text))

  const picture = await until('the picture', () => /first window: (.+\.png)$/m.exec(output)?.[1], 60_000).catch(
    (error) => {
      throw new Error(`${error.message}\n${output}`)
    },
  )
  expect(output).toContain('There is no display here.')
  const png = readFileSync(picture)
  expect(png.subarray(1, 4).toString()).toBe('PNG')
  expect(png.readUInt32BE(16), 'its width').toBeGreaterThan(600)

  npm.kill('SIGTERM')
  await until('everything has ended', () => place.processes().length === 0)
})
