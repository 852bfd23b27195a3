/** What a window is for. Its address says so when it opens, and it stays that. */
export type PageKind = 'main' | 'gallery' | 'floating'

const others: Readonly<Record<string, PageKind>> = {
  '#/gallery': 'gallery',
  '#/floating/solid': 'floating',
}

export const pageKind = (hash: string): PageKind => (Object.hasOwn(others, hash) ? others[hash]! : 'main')
