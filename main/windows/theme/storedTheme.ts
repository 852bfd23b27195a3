/**
 * Which colour a new window shows before its page has painted. The pages keep the chosen theme in their own storage;
 * it is read there, so that nobody in a dark room looks into a white window first.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { AppLife, Page } from '#desktop/shell.ts'
import { readLevelDbLog, readLevelDbTable, type Visit } from './levelDb.ts'

type Theme = 'light' | 'dark'

const colours = { dark: '#05070b', light: '#f4f7fc' }
const key = 'ridavuz.theme'

const patienceMs = 200

/** `pages` are those that are open, if any. */
export async function windowBackgroundColor(
  { pageStorage, dark }: Pick<AppLife, 'pageStorage' | 'dark'>,
  pages: readonly Page[],
  clock: Clock,
) {
  const chosen = (await askTheme(pages, clock)) ?? readStoredTheme(pageStorage) ?? 'system'
  return colours[chosen === 'system' ? (dark === false ? 'light' : 'dark') : chosen]
}

/** What a page has stored it knows at once; the files are up to a minute behind. Null when none can say. */
async function askTheme(pages: readonly Page[], clock: Clock): Promise<Theme | 'system' | null> {
  const page = pages.find(({ loading, crashed, closed }) => !loading && !crashed && !closed)
  if (!page) return null
  const answer = page.call('(key) => localStorage.getItem(key) ?? "none"', [key])
  const found = await new Promise<unknown>((done) => {
    const cancel = clock.after(patienceMs, () => done(null))
    answer.then(done, () => done(null)).finally(cancel)
  })
  if (found === 'light' || found === 'dark') return found
  return found === null ? null : 'system'
}

/** Null when the person has chosen none, or it can't be read. */
export function readStoredTheme({ folder, origin }: AppLife['pageStorage']): Theme | null {
  let best = -1n
  let theme: Theme | null = null
  const look: Visit = (sequence, isValue, found, value) => {
    if (sequence < best || !isThemeKey(found, origin)) return
    best = sequence
    theme = isValue ? decodeThemeValue(value) : null
  }
  try {
    const files = readdirSync(folder).flatMap((name) => {
      const [, number, kind] = /^(\d+)\.(ldb|log)$/.exec(name) ?? []
      return number ? [{ name, number: Number(number), kind }] : []
    })
    files.sort((a, b) => a.number - b.number)
    for (const { name, kind } of files) if (kind === 'ldb') readLevelDbTable(readFileSync(join(folder, name)), look)
    for (const { name, kind } of files) if (kind === 'log') readLevelDbLog(readFileSync(join(folder, name)), look)
  } catch {
    return null
  }
  return theme
}

/** The browser stores a text with a byte before it: 1 for one byte a character, 0 for two. */
const forms = [`\x01${key}`, `\0${key.replace(/./g, '$&\0')}`]

export function isThemeKey(found: Uint8Array, origin: string) {
  const text = Buffer.from(found.buffer, found.byteOffset, found.length).toString('latin1')
  return forms.some((form) => text === `_${origin}\0${form}`)
}

export function decodeThemeValue(value: Uint8Array): Theme | null {
  const text = Buffer.from(value.subarray(1))
  const said = value[0] === 1 ? text.toString('utf8') : value[0] === 0 ? text.toString('utf16le') : ''
  return said === 'light' || said === 'dark' ? said : null
}
