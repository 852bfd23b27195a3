/**
 * A window shows a few dozen of the thousands of texts. So the build puts them into sections, by the first word of their
 * keys, and a section stays unread script until one of its texts is asked for.
 */

type Texts = Record<string, string>

/** Keys without a dot share the section that has no name. */
export const sectionOf = (key: string) => key.slice(0, Math.max(key.indexOf('.'), 0))

/** Answers like one record of all texts, key by key. It can't be listed. */
export function readLate(sections: Record<string, () => Texts>): Readonly<Texts> {
  const unread = new Map(Object.entries(sections))
  const withSectionOf = (texts: Texts, key: string | symbol) => {
    const name = sectionOf(String(key))
    Object.assign(texts, unread.get(name)?.())
    unread.delete(name)
    return texts
  }
  return new Proxy<Texts>(Object.create(null), {
    get: (texts, key) => Reflect.get(withSectionOf(texts, key), key),
    getOwnPropertyDescriptor: (texts, key) => Reflect.getOwnPropertyDescriptor(withSectionOf(texts, key), key),
  })
}

/** The text of what `readLate` takes. */
export function writeSections(texts: Texts): string {
  const sections = new Map<string, Texts>()
  for (const [key, text] of Object.entries(texts)) {
    const name = sectionOf(key)
    sections.set(name, Object.assign(sections.get(name) ?? {}, { [key]: text }))
  }
  return `{${[...sections].map(([name, own]) => `${JSON.stringify(name)}: () => (${JSON.stringify(own)})`).join(',\n')}}`
}
