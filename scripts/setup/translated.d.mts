type Texts = Readonly<Record<string, string>>

/** All keys that a text may have in any language: one with a count has several forms. */
export function keysOfText(key: string, english: Texts): string[]

/** The English that the catalogs were made from. */
export function readSource(root: string): Record<string, string>

/** Where English is another text now than when it was translated. */
export function changedKeys(source: Texts, english: Texts): string[]
