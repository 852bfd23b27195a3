/*
 * Checks that the traces of an ended account go when somebody else signs in after its end, and
 * that other accounts keep theirs. Preferences and draft records are laid down for three people,
 * and then ends are noted and sign-ins played with chosen times.
 */
import { expect, test } from 'vitest'
import type { PrefKey } from './keys.ts'
import { readPref, writePref } from './prefs.ts'
import { readRecord, writeRecord } from './records.ts'
import { forgetEndedAccounts, noteAccountEnd } from './traces.ts'

test('an account that has ended leaves nothing here once somebody else signs in, and others lose nothing', async () => {
  // The person stands at the end, first in a list or last in one, so no single prefix finds all
  // seven keys.
  const keysOf = (person: string): PrefKey[] => [
    ...([`local-projects:${person}`, `declined-invites:${person}`, `sessions.hidden:["${person}","thr"]`] as const),
    ...([`crew.["${person}","/work"]`, `workspace-view.["/work","${person}"].active`] as const),
    ...([`cloud-start:["${person}",null]`, `fleet.team.["/work","${person}"]`] as const),
  ]
  // The third name begins with the first, so a loose comparison would delete too much.
  const people = ['ada', 'ben', 'ada-2']
  for (const person of people) {
    for (const key of keysOf(person)) writePref(key, 'x')
    await writeRecord(`draft:["${person}","thr"]`, { text: person, items: [] })
  }
  // One preference shared by accounts: just the entry of the ended one may go.
  writePref('cloud-routes', JSON.stringify({ '["ada","thr"]': 1, '["ben","thr"]': 1 }))
  const left = () => people.map((person) => keysOf(person).filter((key) => readPref(key) !== null).length)

  noteAccountEnd('ada', '2026-03-01T00:00:00Z')
  await forgetEndedAccounts('ben', Date.parse('2026-02-28T00:00:00Z'))
  expect(left()).toEqual([7, 7, 7])
  await forgetEndedAccounts('ben', Date.parse('2026-03-02T00:00:00Z'))
  expect([left(), readPref('cloud-routes')]).toEqual([[0, 7, 7], '{"[\\"ben\\",\\"thr\\"]":1}'])
  expect(await Promise.all(people.map((person) => readRecord(`draft:["${person}","thr"]`)))).toEqual([
    undefined,
    ...['ben', 'ada-2'].map((text) => ({ text, items: [] })),
  ])

  // Ben has thought better of it elsewhere.
  noteAccountEnd('ben', '2026-03-01T00:00:00Z')
  // Signing in himself withdraws the noted end, so the next person to sign in doesn't clear his
  // traces.
  await forgetEndedAccounts('ben', Date.parse('2026-03-02T00:00:00Z'))
  await forgetEndedAccounts('ada-2', Date.parse('2026-03-03T00:00:00Z'))
  expect(left()).toEqual([0, 7, 7])
})
