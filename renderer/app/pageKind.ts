/** What a window is for. Its address says so when it opens, and it stays that. */
export type PageKind = 'main' | 'gallery' | 'floating-solid' | 'floating-glass'

const others: Readonly<Record<string, PageKind>> = {
  '#/gallery': 'gallery',
  '#/floating/solid': 'floating-solid',
  '#/floating/glass': 'floating-glass',
}

export const pageKind = (hash: string): PageKind => (Object.hasOwn(others, hash) ? others[hash]! : 'main')
