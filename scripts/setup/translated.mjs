// Which translations still say what the English says. Beside the catalogs lies the English that they were made from.
import { readFileSync } from 'node:fs'

/** A text with a count is one text in several forms; some languages have more of them than English. */
const forms = ['zero', 'one', 'two', 'few', 'many', 'other']

/** All keys that a text may have in any language. */
export function keysOfText(key, english) {
  const base = key.replace(/\.(one|other)$/, '')
  return base !== key && `${base}.one` in english ? forms.map((form) => `${base}.${form}`) : [key]
}

export const readSource = (root) => JSON.parse(readFileSync(`${root}/renderer/locales/source/english.json`, 'utf8'))

/** Where English is another text now than when it was translated. These show in English until they are translated anew. */
export function changedKeys(source, english) {
  const changed = Object.keys(english).filter((key) => key in source && source[key] !== english[key])
  return [...new Set(changed.flatMap((key) => keysOfText(key, english)))]
}
