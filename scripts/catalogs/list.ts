/** Lists what still shows in English. With "begin", the English of today is what the next translation is made from. */
import { LOCALES } from '#core/locales.ts'
import { currentTexts, openTexts, type Texts } from './check.ts'
import { catalogs, english, source, writeCatalog, writeSource } from './files.ts'

const [wish] = process.argv.slice(2)
const textsOf = (code: string): Texts => JSON.parse(catalogs[code] ?? '{}')

if (wish === 'begin') {
  // What was made from other English is missing from now on, and translated like all that is.
  for (const code of Object.keys(catalogs)) writeCatalog(code, currentTexts(code, textsOf(code), english, source))
  writeSource(english)
} else {
  for (const code of LOCALES.filter((code) => code !== 'en' && (!wish || code === wish))) {
    const open = openTexts(code, textsOf(code), english, source)
    if (open.length > 0) process.exitCode = 1
    if (wish) for (const text of open) console.log([text.key, text.english, text.before ?? ''].join('\t'))
    else console.log(`${code}\t${open.length} texts show in English`)
  }
}
