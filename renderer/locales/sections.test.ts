/*
 * Checks both halves of the late catalog: what `writeSections` writes can be read back whole
 * through `readLate`, and reading is as lazy as promised. The first test uses the real English
 * texts, the second a tiny catalog that records each read.
 */
import { expect, test } from 'vitest'
import { english } from './en/index.ts'
import { readLate, writeSections } from './sections.ts'

test('every text is found in the sections that are written of the catalog', async () => {
  // The written sections are imported as a real module, so the test also fails if they aren't
  // valid script.
  const script = new Blob([`export default ${writeSections(english)}`], { type: 'text/javascript' })
  const late = readLate((await import(/* @vite-ignore */ URL.createObjectURL(script))).default)
  // `hasOwn` and the plain read go through different traps of the proxy, so both are asked for
  // each key.
  const wrong = Object.entries(english).filter(([key, text]) => !Object.hasOwn(late, key) || late[key] !== text)
  expect(wrong).toEqual([])
})

test('a section is read once, and only when one of its texts is asked for', () => {
  const read: string[] = []
  // Stands in for one written section and notes when it is evaluated.
  const section = (key: string) => () => {
    read.push(key)
    return { [key]: 'A text' }
  }
  const late = readLate({ menu: section('menu.open'), tray: section('tray.quit') })
  expect(late['menu.open']).toBe('A text')
  // `menu.gone` asks again for a section already read. `constructor` has no dot and `toString.x`
  // names a section that doesn't exist; both would betray a lookup that falls through to what
  // objects inherit.
  for (const key of ['menu.gone', 'constructor', 'toString.x']) expect(Object.hasOwn(late, key)).toBe(false)
  // One entry after two questions to `menu`, and none for `tray`, which nobody asked for.
  expect(read).toEqual(['menu.open'])
})
