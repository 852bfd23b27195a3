/*
 * Tries the readers and the copier on real files in a temporary folder: text, a pipe, a device, a
 * folder, and a file of the system whose size says nothing about its content. What isn't ordinary
 * has to be refused at once, by an error from the asynchronous ones and an empty text from `read`.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { copyOrdinary, read, readOrdinary } from './ordinary.ts'

it('reads what is a file, and never waits for anything else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-ordinary-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const at = (name: string) => join(folder, name)
  writeFileSync(at('text'), '\uFEFFtéxt')
  writeFileSync(at('large'), 'x'.repeat(2000))
  // Nobody writes to this pipe, so a plain open for reading would wait for ever.
  execFileSync('mkfifo', [at('pipe')])
  // The second says that it is an empty file, and has no end.
  for (const [name, to] of Object.entries({ device: '/dev/zero', endless: '/proc/self/pagemap' }))
    symlinkSync(to, at(name))

  // The byte order mark has to survive in both.
  expect([`${await readOrdinary(at('text'))}`, read(at('text'))]).toEqual(['\uFEFFtéxt', '\uFEFFtéxt'])
  expect(`${await readOrdinary(at('endless'))}${read(at('endless'))}`).toBe('')
  await expect(readOrdinary(at('large'), 1000)).rejects.toThrow('too large')
  await expect(readOrdinary(at('missing'))).rejects.toMatchObject({ code: 'ENOENT' })
  // `.` is the temporary folder itself.
  for (const name of ['pipe', 'device', '.']) {
    await expect(readOrdinary(at(name)), name).rejects.toThrow('no ordinary file')
    await expect(copyOrdinary(at(name), at('copy')), name).rejects.toThrow('no ordinary file')
    expect(read(at(name)), name).toBe('')
  }
  await copyOrdinary(at('text'), at('copy'))
  expect(read(at('copy'))).toBe('\uFEFFtéxt')
})
