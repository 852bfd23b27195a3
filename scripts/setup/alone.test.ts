import { spawn } from 'node:child_process'
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

const module = new URL('./alone.mjs', import.meta.url).href

test('starts at the same time work one after the other, and a killed one holds nobody up', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-alone-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const diary = join(folder, 'diary')
  appendFileSync(diary, '')
  const start = (last: string) =>
    new Promise((ended) => {
      const script = `
        const { appendFileSync } = await import('node:fs')
        const write = (word) => appendFileSync(${JSON.stringify(diary)}, word)
        const { alone } = await import(${JSON.stringify(module)})
        await alone(() => false, async () => {
          write('(')
          await new Promise((done) => setTimeout(done, 50))
          ${last}
        })`
      spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'ignore' }).once('exit', ended)
    })
  await start(`write('x'); process.kill(process.pid, 'SIGKILL')`)
  await Promise.all([1, 2, 3, 4].map(() => start(`write(')')`)))
  expect(readFileSync(diary, 'utf8')).toBe('(x()()()()')
})
