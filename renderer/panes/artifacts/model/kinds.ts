/** How the files that the agent has made are shown. */
import { type ArtifactFileKind, artifactKindForPath, byEnding, fileExtension } from '#core/files/artifactKinds.ts'

/** How a text is shown. */
export type TextFormat = 'markdown' | 'html' | 'svg' | 'json' | 'code'

const formats = byEnding<TextFormat>({
  markdown: 'md mdx markdown',
  html: 'html htm',
  svg: 'svg',
  json: 'json jsonl',
  code: '',
})

export const textFormatOf = (path: string): TextFormat => formats.get(fileExtension(path)) ?? 'code'

const kindOfType: readonly [RegExp, ArtifactFileKind][] = [
  [/^(?:text\/markdown|application\/pdf)/i, 'document'],
  [/^(?:text\/html|image\/)/i, 'preview'],
  [/^application\/json/i, 'report'],
]

/** What the agent has named as its work may be a report where other files of that kind aren't. */
export function namedArtifactKind(path: string, type = ''): ArtifactFileKind | null {
  const known = artifactKindForPath(path)
  if (known) return known
  if (textFormatOf(path) === 'json') return 'report'
  return kindOfType.find(([pattern]) => pattern.test(type))?.[1] ?? null
}
