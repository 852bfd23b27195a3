/** The plugin's own texts in the person's language. */
import type { Off } from '#core/signal.ts'

type Values = Readonly<Record<string, unknown>>

/** Texts by their keys for every language, or tables of them by language. */
export type TextTable = Readonly<Record<string, string | Readonly<Record<string, string>>>>

const isText = (text: unknown): text is string => typeof text === 'string'

export function createTranslator(locale: () => string) {
  const texts = new Map<string, string>()
  const nameIn = (language: string, key: string) => `${language}\n${key}`

  function translate(key: string, values: Values = {}): string {
    const names = [locale(), locale().split('-')[0]!, 'en'].map((language) => nameIn(language, key))
    const text = [...names, key].map((name) => texts.get(name)).find(isText) ?? key
    return text.replace(/\{(\w+)\}/g, (place, name) => (Object.hasOwn(values, name) ? String(values[name]) : place))
  }

  /** What is there already stays. */
  function register(prefix: string, table: TextTable): Off {
    const given = Object.entries(table).flatMap(([name, value]): [string, unknown][] =>
      isText(value)
        ? [[`${prefix}.${name}`, value]]
        : Object.entries(value ?? {}).map(([key, text]) => [nameIn(name, `${prefix}.${key}`), text]),
    )
    const own = given.filter((entry): entry is [string, string] => isText(entry[1]) && !texts.has(entry[0]))
    for (const [name, text] of own) texts.set(name, text)
    return () => {
      for (const [name] of own) texts.delete(name)
    }
  }

  return Object.assign(translate, {
    bind:
      (prefix: string) =>
      (key: string, values?: Values): string =>
        translate(`${prefix}.${key}`, values),
    register,
    /** What comes as a text is one already. */
    resolveText: <Text>(text: Text): Text => text,
    get: locale,
  })
}
