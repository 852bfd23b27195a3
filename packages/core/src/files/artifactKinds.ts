/** What a file is for whoever looks at what the agent has made, told by its name. */
export type ArtifactFileKind = 'document' | 'report' | 'preview'

/** Kinds by the endings of names. */
export const byEnding = <Kind extends string>(rows: Record<Kind, string>): ReadonlyMap<string, Kind> =>
  new Map(
    (Object.entries(rows) as [Kind, string][]).flatMap(([kind, endings]) =>
      endings.split(' ').map((ending): [string, Kind] => [ending, kind]),
    ),
  )

const kinds = byEnding<ArtifactFileKind>({
  document: 'md mdx markdown txt rst adoc org pdf doc docx odt rtf pages tex',
  report: 'csv tsv xls xlsx ods ipynb',
  preview: 'html htm svg png jpg jpeg gif webp avif',
})

export const fileExtension = (path: string): string => /[^/\\]\.([^./\\]+)[/\\]*$/.exec(path)?.[1]?.toLowerCase() ?? ''

export const artifactKindForPath = (path: string): ArtifactFileKind | null => kinds.get(fileExtension(path)) ?? null
