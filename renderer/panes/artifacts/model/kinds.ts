/** What a file is for whoever looks at what the agent has made, told by its name. */
import type { ArtifactKind } from '#renderer/kit/styled/references/ArtifactCard.tsx'

export type FileKind = Extract<ArtifactKind, 'document' | 'report' | 'preview'>

const table = <Kind extends string>(rows: Record<Kind, string>) =>
  new Map(
    (Object.entries(rows) as [Kind, string][]).flatMap(([kind, endings]) =>
      endings.split(' ').map((ending): [string, Kind] => [ending, kind]),
    ),
  )

const kinds = table<FileKind>({
  document: 'md mdx markdown txt rst adoc org pdf doc docx odt rtf pages tex',
  report: 'csv tsv xls xlsx ods ipynb',
  preview: 'html htm svg png jpg jpeg gif webp avif',
})

/** How a text is shown. */
export type TextFormat = 'markdown' | 'html' | 'svg' | 'json' | 'code'

const formats = table<TextFormat>({
  markdown: 'md mdx markdown',
  html: 'html htm',
  svg: 'svg',
  json: 'json jsonl',
  code: '',
})

const fileExtension = (path: string) => /[^/\\]\.([^./\\]+)[/\\]*$/.exec(path)?.[1]?.toLowerCase() ?? ''

export const artifactKindForPath = (path: string): FileKind | null => kinds.get(fileExtension(path)) ?? null

export const textFormatOf = (path: string): TextFormat => formats.get(fileExtension(path)) ?? 'code'

const kindOfType: readonly [RegExp, FileKind][] = [
  [/^(?:text\/markdown|application\/pdf)/i, 'document'],
  [/^(?:text\/html|image\/)/i, 'preview'],
  [/^application\/json/i, 'report'],
]

/** What the agent has named as its work may be a report where other files of that kind aren't. */
export function namedArtifactKind(path: string, type = ''): FileKind | null {
  const known = artifactKindForPath(path)
  if (known) return known
  if (textFormatOf(path) === 'json') return 'report'
  return kindOfType.find(([pattern]) => pattern.test(type))?.[1] ?? null
}
