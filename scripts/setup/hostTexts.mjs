// What the host says in other languages is cut out of the pages' catalogs.
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { changedKeys, keysOfText, readSource } from './translated.mjs'

/** The texts of the keys that the host knows. Where it has a text for a count, all forms that the language has. */
export function cutHostTexts(english, texts, source = {}) {
  const keys = new Set(Object.keys(english).flatMap((key) => keysOfText(key, english)))
  for (const key of changedKeys(source, english)) keys.delete(key)
  return Object.fromEntries(Object.entries(texts).filter(([key]) => keys.has(key)))
}

export async function buildHostTexts(root, folder) {
  const { transform } = await import('esbuild')
  const { code } = await transform(readFileSync(join(root, 'main/texts/english.ts'), 'utf8'), { loader: 'ts' })
  const { HOST_CATALOG } = await import(`data:text/javascript,${encodeURIComponent(code)}`)
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  const catalogs = join(root, 'renderer/locales')
  const source = readSource(root)
  for (const name of readdirSync(catalogs).filter((name) => name.endsWith('.json'))) {
    const texts = JSON.parse(readFileSync(join(catalogs, name), 'utf8'))
    writeFileSync(join(folder, name), JSON.stringify(cutHostTexts(HOST_CATALOG, texts, source)))
  }
}
