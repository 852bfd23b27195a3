/*
 * Tries the private files on a real disk, in temporary folders. The tests cover replacing, failing
 * and reading.
 */
import { chmodSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readKeyFile, readOwnFile, writePrivateFile } from './files.ts'
import { temporaryFolder } from './testing.ts'

test('a file is replaced whole and only its owner may read it', () => {
  const folder = temporaryFolder()
  const path = join(folder, 'new', 'settings.json')
  writePrivateFile(path, 'old')
  // Opened to others on purpose: the second write must bring 0600 back, which it does by putting a
  // new file in the old one's place.
  chmodSync(path, 0o644)
  writePrivateFile(path, 'new')
  expect(readFileSync(path, 'utf8')).toBe('new')
  expect([path, join(folder, 'new')].map((name) => statSync(name).mode & 0o777)).toEqual([0o600, 0o700])
})

test('a write that fails says so and leaves nothing behind', () => {
  const folder = temporaryFolder()
  // A folder with something in it can't be replaced by a file, so the write fails at the renaming,
  // when the `.tmp` file already exists.
  mkdirSync(join(folder, 'taken', 'inside'), { recursive: true })
  expect(() => writePrivateFile(join(folder, 'taken'), 'text')).toThrow()
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([])
})

test('what is missing, no file or too long reads as nothing', () => {
  const folder = temporaryFolder()
  const path = join(folder, 'long')
  writeFileSync(path, 'x'.repeat(11), { mode: 0o600 })
  expect([join(folder, 'none'), join(path, 'below'), folder].map((name) => readKeyFile(name))).toEqual([
    null,
    null,
    null,
  ])
  // The limit itself is still allowed: 11 bytes pass at 11 and not at 10.
  expect([readOwnFile(path, 10), readOwnFile(path, 11)]).toEqual([null, 'x'.repeat(11)])
})
