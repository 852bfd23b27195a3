/**
 * What the person has said in each conversation, as an index by which it is found: every word once. A word is found by its
 * beginning; in scripts without capitals by any part of it, since many of them put no space between words.
 */
import { type Clock, pause } from '#core/clock.ts'
import type { Sql } from '#engine/store/sql.ts'
import type { Store } from '#engine/store/store.ts'
import { cut } from './cut.ts'

/** What is typed comes first in a message, then what was pasted. */
const longestRead = 20_000
/** In a script with capitals, longer ones are keys and sums that nobody looks for. */
const longestWord = 60

/** Accents, signs for vowels, joiners: many people leave them out. The two that aren't meant make Japanese letters others. */
const marks = /(?![\u3099\u309a])\p{Script=Inherited}/gu

/**
 * In the form in which words are compared: in capitals, where "ß" is "SS" and "ς" is "Σ", and without marks. Only the first
 * letter is small, so that "pAY" is in "pAYMENT" but not in "rEPAY".
 */
export function wordsIn(text: string): string[] {
  const plain = cut(text, longestRead).normalize('NFKD').replace(marks, '').normalize('NFC').toUpperCase()
  const words = plain.match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  const kept = words.filter((word) => word.length <= longestWord || /\p{Lo}/u.test(word))
  return [...new Set(kept.map((word) => word.replace(/^./u, (first) => first.toLowerCase())))]
}

const saidBefore = (sql: Sql, thread: string) =>
  sql
    .all<{ detail: string | null }>(
      "select detail from items where thread = ? and kind = 'user_message' order by n",
      thread,
    )
    .map(({ detail }) => detail ?? '')

/** Of a conversation that the index doesn't know yet, all is read that was said so far. */
export function addSaid(sql: Sql, thread: string, text: string) {
  const known = sql.get<{ words: string }>('select words from said where thread = ?', thread)
  const texts = known ? [text] : saidBefore(sql, thread)
  const words = new Set(known?.words.split(' '))
  const before = words.size
  for (const one of texts) for (const word of wordsIn(one)) words.add(word)
  if (known && words.size === before) return
  sql.run(
    'insert into said (thread, words) values (?, ?) on conflict (thread) do update set words = excluded.words',
    thread,
    [...words].join(' '),
  )
}

/** How many are read at once, and how long others have their turn before the next ones. */
const [readAtOnce, restMs, firstRestMs] = [5, 50, 5000]

/** Reads conversations that are older than the index, or were begun by an Engine that doesn't know it. */
export async function readOlder({ store, clock, signal }: { store: Store; clock: Clock; signal: AbortSignal }) {
  await pause(clock, firstRestMs)
  const missing = store.read((sql) =>
    sql.all<{ id: string }>(
      'select id from threads where not exists (select 1 from said where thread = threads.id) order by rowid desc',
    ),
  )
  while (missing.length && !signal.aborted) {
    const next = missing.splice(0, readAtOnce)
    await store.write((sql) => {
      const isThere = ({ id }: { id: string }) => sql.get('select 1 from threads where id = ?', id)
      for (const one of next.filter(isThere)) addSaid(sql, one.id, '')
    })
    await pause(clock, restMs)
  }
}

/** For a search: SQL that holds for a conversation in which this word occurs, and its values. */
export function occurs(word: string): { test: string; values: string[] } {
  const parts = wordsIn(word)
  const inTitle = 'instr(words, ?) > 0'
  if (!parts.length) return { test: inTitle, values: [word.toLowerCase()] }
  const isSaid = parts.map(() => 'instr(cast(said.words as blob), cast(? as blob)) > 0').join(' and ')
  return {
    test: `(${inTitle} or ${parts.map(() => inTitle).join(' and ')}
            or exists (select 1 from said where thread = threads.id and ${isSaid}))`,
    values: [word.toLowerCase(), ...parts, ...parts],
  }
}
