type Texts = Readonly<Record<string, string>>

/** The texts of the keys that the host knows, in all forms that the language has, but for those whose English has changed. */
export function cutHostTexts(english: Texts, texts: Texts, source?: Texts): Record<string, string>
