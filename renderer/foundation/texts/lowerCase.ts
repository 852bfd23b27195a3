/** As long as the text itself, so that a place found in one is a place in the other: only the Turkish capital I grows. */
export const lowerCaseInPlace = (text: string): string => text.replaceAll('İ', 'i').toLowerCase()
