/*
 * Checks that a prepared statement which failed once doesn't spoil the next answer.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { openSql } from './sql.ts'

it('answers what it is asked, also after a question that failed', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-sql-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const open = () => openSql(join(folder, 'store.db'), 0)
  const [sql, other] = [open(), open()]
  sql.exec("create table words (id text, word text); insert into words values ('a', 'one'), ('b', 'two')")
  // Both questions have the same text and so would share one statement. After `a` fails on the
  // lock, `b` must bring "two", not the "one" of `a`.
  const ask = (id: string) => sql.get<{ word: string }>('select word from words where id = ?', id)?.word
  other.exec('begin exclusive')
  expect(() => ask('a')).toThrow('locked')
  other.exec('rollback')
  expect(ask('b')).toBe('two')
})
