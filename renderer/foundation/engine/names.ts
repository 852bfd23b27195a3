/** A text without what people leave out when they search: "GPT-4 o" is "gpt4o". */
export const compactSearchText = (text: string): string => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '')

/** Its words in lower case, one space between them: "GPT-4.1 (mini)" is "gpt 4 1 mini". */
export const normalizeSearchText = (text: string): string =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
