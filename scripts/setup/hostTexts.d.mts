/** The texts of the keys that the host knows, in all forms that the language has. */
export function cutHostTexts(
  english: Readonly<Record<string, string>>,
  texts: Readonly<Record<string, string>>,
): Record<string, string>
