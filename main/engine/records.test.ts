import { chmodSync, existsSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import {
  claimStoreRecord,
  deleteOwnEngineRecord,
  engineRecordPath,
  readEngineRecord,
  storeRecordPath,
  writeEngineRecord,
} from './records.ts'
import { createRealWorld } from './testing/world.ts'

const store = 'a'.repeat(64)

function prepare() {
  const { userData, folder, home } = createRealWorld('')
  const path = engineRecordPath(userData, store, folder)
  const record = { endpoint: 'http://127.0.0.1:1/', token: 'key', pid: 9, workspace: folder, store, owner: 7 }
  writeEngineRecord(path, record)
  return { userData, folder, home, path, record }
}

test('a record is read by its owner alone, and belongs to the folder whichever way leads there', () => {
  const { userData, folder, path, record } = prepare()
  expect(readEngineRecord(path)).toEqual(record)
  expect([path, dirname(path)].map((name) => statSync(name).mode & 0o777)).toEqual([0o600, 0o700])
  expect(readdirSync(dirname(path))).toHaveLength(1)
  const link = join(userData, 'link')
  symlinkSync(folder, link)
  expect(engineRecordPath(userData, store, link)).toBe(path)
})

test.each([
  ['others may read it', (path: string) => chmodSync(path, 0o644)],
  ['it is torn', (path: string) => writeFileSync(path, '{"endpoint":')],
  ['something is missing', (path: string) => writeFileSync(path, '{"endpoint":"x"}')],
])('a record is removed unused when %s', (_, spoil) => {
  const { path } = prepare()
  spoil(path)
  expect(readEngineRecord(path)).toBeNull()
  expect(existsSync(path)).toBe(false)
})

test('an ill-formed browser key costs only itself, and a record of another run stays', () => {
  const { path, record } = prepare()
  writeEngineRecord(path, { ...record, browserOwner: 'short' })
  expect(readEngineRecord(path)).toEqual(record)
  deleteOwnEngineRecord(path, 'other')
  expect(existsSync(path)).toBe(true)
  deleteOwnEngineRecord(path, 'key')
  expect(existsSync(path)).toBe(false)
})

test('a store’s record is claimed once, by its own folder', () => {
  const { userData, folder, home, path, record } = prepare()
  writeEngineRecord(storeRecordPath(userData, store), { ...record, token: 'of the store' })
  const claim = (at: string) => claimStoreRecord(userData, store, at, engineRecordPath(userData, store, at))
  claim(folder)
  expect(readEngineRecord(path)?.token).toBe('key')
  deleteOwnEngineRecord(path, 'key')
  claim(home)
  expect(readEngineRecord(engineRecordPath(userData, store, home))).toBeNull()
  claim(folder)
  expect(readEngineRecord(path)?.token).toBe('of the store')
  expect(readdirSync(dirname(path))).toHaveLength(2)
})
