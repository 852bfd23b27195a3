/** The catalogs as they lie in the project. npm runs us in its folder. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { readSource } from '../setup/translated.mjs'
import type { Texts } from './check.ts'

const folder = 'renderer/locales/'
const jsonIn = (path: string) => readdirSync(path).filter((name) => name.endsWith('.json'))

export const english: Texts = Object.assign(
  {},
  ...jsonIn(`${folder}en`).map((name) => JSON.parse(readFileSync(`${folder}en/${name}`, 'utf8'))),
)

/** The English that the catalogs were made from. */
export const source: Texts = readSource('.')

/** The other languages' files, by their code. */
export const catalogs: Readonly<Record<string, string>> = Object.fromEntries(
  jsonIn(folder).map((name) => [name.slice(0, -'.json'.length), readFileSync(folder + name, 'utf8')]),
)

/** In the order and form that the check wants. */
export const written = (texts: Texts) =>
  `${JSON.stringify(
    Object.fromEntries(
      Object.keys(texts)
        .sort()
        .map((key) => [key, texts[key]]),
    ),
    null,
    2,
  )}\n`

export const writeCatalog = (code: string, texts: Texts) => writeFileSync(`${folder}${code}.json`, written(texts))
export const writeSource = (texts: Texts) => writeFileSync(`${folder}source/english.json`, written(texts))
