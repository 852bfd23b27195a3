import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { openSql } from './sql.ts'
import { createWriter } from './writer.ts'

it('tells of a change between its commit and its answer, and never of one that was undone', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-writer-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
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
      for (const _ of [1, 2]) writing.changed(thread)
      writing.run('insert into words values (?)', word)
      if (fail) throw new Error('undone')
    }).then(
      () => heard.push('answer'),
      () => heard.push('failed'),
    )
  await Promise.all([say('a', 'one'), say('b', 'two', true), say('c', 'three')])
  expect(heard).toEqual(['a: one', 'answer', 'failed', 'c: one,three', 'answer'])
})
