import { useEffect, useState } from 'react'
import { choiceOf, type PrefKey } from './keys.ts'
import { followPref, readPref, writePref } from './prefs.ts'

/**
 * A choice as state of a component: the kept text if it passes the test, else the fallback. It follows other windows
 * and components only where the table of choices says "live".
 */
export function usePref<Value extends string>(
  key: PrefKey,
  isValid: (text: string) => text is Value,
  fallback: Value,
): [Value, (value: Value | null) => void] {
  const [kept, setKept] = useState(() => ({ key, text: readPref(key) }))
  const text = kept.key === key ? kept.text : readPref(key)

  useEffect(() => {
    const look = () =>
      setKept((old) => {
        const text = readPref(key)
        return old.key === key && old.text === text ? old : { key, text }
      })
    look()
    return choiceOf(key).live && followPref(key, look)
  }, [key])

  function choose(value: Value | null) {
    setKept({ key, text: value })
    writePref(key, value)
  }
  return [text !== null && isValid(text) ? text : fallback, choose]
}
