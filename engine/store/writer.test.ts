/*
 * Tries the writer on real database files, each in a temporary folder that goes when its test
 * ends. One test goes through the whole store and reads in the middle of a write. The other gives
 * `createWriter` a connection of its own and looks through a second one, so that it notes what is
 * committed whenever `tell` is called.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { openSql } from './sql.ts'
import { openStore } from './store.ts'
import { createWriter } from './writer.ts'

const makeFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-writer-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

it('lets others read during a write, which goes on after that', async () => {
  const store = await openStore({ folder: makeFolder(), clock: systemClock })
  // Vitest runs these hooks last one first, so the store stops before its folder is removed.
  onTestFinished(store.stop)
  const routes = () =>
    store.read((sql) => sql.all<{ route: string }>('select route from pools').map(({ route }) => route))
  const during = await store.write((sql) => {
    const add = (route: string) => sql.run("insert into pools (route, json) values (?, '{}')", route)
    add('one')
    const seen = routes()
    add('two')
    return seen
  })
  expect([during, routes()]).toEqual([['one'], ['one', 'two']])
})

it('tells of a change between its commit and its answer, and never of one that was undone', async () => {
  const folder = makeFolder()
  const open = () => openSql(join(folder, 'store.db'), 0)
  const [sql, other] = [open(), open()]
  sql.exec('pragma journal_mode = wal; create table words (word text)')
  const heard: string[] = []
  const tell = (thread: string) => {
    const words = other.all<{ word: string }>('select word from words').map(({ word }) => word)
    heard.push(`${thread}: ${words}`)
  }
  const { write } = createWriter({ sql, clock: systemClock, check: () => {}, tell })
  const say = (thread: string, word: string, fail = false) =>
    write((writing) => {
      // Named twice, heard once: the writer gathers threads in a set.
      for (const _ of [1, 2]) writing.changed(thread)
      writing.run('insert into words values (?)', word)
      if (fail) throw new Error('undone')
    }).then(
      () => heard.push('answer'),
      () => heard.push('failed'),
    )
  // All three are queued at once and run in this order. The insert of 'two' is rolled back, so 'c'
  // finds one and three.
  await Promise.all([say('a', 'one'), say('b', 'two', true), say('c', 'three')])
  expect(heard).toEqual(['a: one', 'answer', 'failed', 'c: one,three', 'answer'])
})
