/** What kind of thing a file is, by its name alone; lists of files draw an icon for each kind. */
export type FileKind = 'code' | 'image' | 'configuration' | 'data' | 'archive' | 'document' | 'file'

/**
 * Written in lower case and without the dot, since `fileKind` looks up the lowercased text after
 * the last dot.
 */
const endings: Record<Exclude<FileKind, 'file'>, string> = {
  code: `ts tsx mts cts js jsx mjs cjs py pyi rs go java kt kts swift c h cc cpp cxx hpp hh m mm cs fs rb php pl lua sh
    bash zsh fish ps1 html htm css scss sass less vue svelte astro dart scala sc ex exs erl hs ml mli clj zig nim r jl sql
    graphql gql proto wasm wat`,
  image: 'png jpg jpeg gif webp avif svg ico icns bmp tif tiff heic heif',
  configuration: 'json jsonc json5 yaml yml toml ini cfg conf config env properties plist xml editorconfig',
  data: 'csv tsv parquet arrow feather avro orc jsonl ndjson sqlite sqlite3 db duckdb xls xlsx ods',
  archive: 'zip tar gz tgz bz2 xz zst 7z rar jar war lock',
  document: 'md mdx markdown txt text rst adoc org rtf pdf doc docx odt pages',
}

/**
 * Whole names win over endings: "package-lock.json" is an archive here, though "json" alone means
 * configuration.
 */
const names: typeof endings = {
  code: 'dockerfile makefile justfile gemfile rakefile',
  image: '',
  configuration: '.env',
  data: '',
  archive: 'package-lock.json npm-shrinkwrap.json pnpm-lock.yaml',
  document: 'license readme',
}

const kindsOf = (table: typeof endings) =>
  new Map(
    Object.entries(table).flatMap(([kind, words]) =>
      words.split(/\s+/).map((word): [string, FileKind] => [word, kind as FileKind]),
    ),
  )
const byEnding = kindsOf(endings)
const byName = kindsOf(names)

export function fileKind(path: string): FileKind {
  const name = path.split(/[\\/]/).at(-1)!.toLowerCase()
  const known = name && byName.get(name)
  if (known) return known
  const dot = name.lastIndexOf('.')
  // This must come before the ending is looked up, or ".env.sh" would count as code.
  if (name.startsWith('.env.')) return 'configuration'
  // ".bashrc", ".gitignore": programs keep their settings in such files.
  if (dot === 0 && (name.endsWith('rc') || name.startsWith('.git'))) return 'configuration'
  // Only the last dot counts, so "a.tar.gz" is looked up as "gz". Without the check for a dot, -1
  // + 1 would slice from 0, and a file called just "go" would be code.
  return (dot >= 0 && byEnding.get(name.slice(dot + 1))) || 'file'
}
