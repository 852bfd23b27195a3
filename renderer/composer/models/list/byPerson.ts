/** Choices that each person has for themselves, in one kept text: whoever signs in next finds their own. */
import { useCallback, useSyncExternalStore } from 'react'
import { isRecord, parseJson } from '#core/records/open.ts'
import type { PrefKey } from '#renderer/foundation/kept/keys.ts'
import { changePref, followPref, readPref } from '#renderer/foundation/kept/prefs.ts'

/** Null: nobody is signed in. */
export type Person = string | null

interface Kind<Value> {
  /** Null where there is nothing worth keeping. */
  read(stored: unknown): Value | null
  /**
   * Handed out as it is to whoever has nothing kept, so it must not be changed in place.
   */
  none: Value
}

export function choiceByPerson<Value>(pref: PrefKey, { read, none }: Kind<Value>) {
  // Remembers the last text that was parsed and its result. It begins with what a missing text
  // means: nobody has chosen anything.
  let last: { text: string | null; all: ReadonlyMap<string, Value> } = { text: null, all: new Map() }

  function parse(text: string | null): ReadonlyMap<string, Value> {
    // The same text gives the same map and values. `use` depends on this, as React would render
    // without end if each snapshot were a new object.
    if (text === last.text) return last.all
    const all = new Map<string, Value>()
    for (const [person, stored] of Object.entries(recordIn(text))) {
      const value = read(stored)
      if (value !== null) all.set(person, value)
    }
    last = { text, all }
    return all
  }

  /** The very same value until it changes. */
  const get = (person: Person): Value => parse(readPref(pref)).get(person ?? '') ?? none

  function change(person: Person, next: (value: Value) => Value): Value {
    // Starts from the text that is handed in, so the entries of other people in it are carried
    // over.
    changePref(pref, (text) => {
      // A copy, because `parse` gives out the remembered map itself.
      const all = new Map(parse(text))
      // What is written passes through `read` as well, so its limits and clean-up hold here too,
      // and null removes the person's entry.
      const value = read(next(all.get(person ?? '') ?? none))
      if (value === null) all.delete(person ?? '')
      else all.set(person ?? '', value)
      return all.size > 0 ? JSON.stringify(Object.fromEntries(all)) : null
    })
    return get(person)
  }

  const follow = (heard: () => void) => followPref(pref, heard)
  const use = (person: Person): Value =>
    useSyncExternalStore(
      follow,
      useCallback(() => get(person), [person]),
    )
  return { get, change, use }
}

function recordIn(text: string | null): Record<string, unknown> {
  const stored = parseJson(text)
  return isRecord(stored) ? stored : {}
}

/** Each once. */
export const textsIn = (stored: unknown): string[] =>
  Array.isArray(stored) ? [...new Set(stored.filter((text) => typeof text === 'string' && text !== ''))] : []
