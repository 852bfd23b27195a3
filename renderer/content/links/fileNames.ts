/** Which words pass for the names of files. */

const words = (list: string) => new Set(list.trim().split(/\s+/))

export const EXTENSIONLESS_FILE_NAMES: ReadonlySet<string> = words(`
  Makefile Dockerfile Rakefile Justfile Gemfile Podfile Procfile Vagrantfile BUILD WORKSPACE
`)

/** These mean a file even without a folder before them. */
export const PROJECT_FILE_NAMES: ReadonlySet<string> = new Set([
  ...EXTENSIONLESS_FILE_NAMES,
  ...words(`
    README.md CHANGELOG.md AGENTS.md CLAUDE.md LICENSE package.json tsconfig.json Cargo.toml Cargo.lock pyproject.toml
    go.mod go.sum
  `),
])

/**
 * Lower case throughout, because extensionOf folds what it finds before the lookup.
 */
export const SOURCE_EXTENSIONS: ReadonlySet<string> = words(`
  ts tsx js jsx mjs cjs mts cts rs py pyi go java kt kts swift c h cc cpp cxx hpp hh cs rb php lua zig ex exs erl hs ml
  mli scala clj cljs dart r sql sh bash zsh fish ps1 bat cmd html htm css scss sass less svg xml json jsonc json5 yaml
  yml toml ini cfg conf env md mdx markdown txt rst adoc proto graphql gql prisma tf hcl nix vue svelte astro ipynb lock
`)

/**
 * Without a slash the index is -1, so the slice begins at 0 and keeps the whole text.
 */
const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
/**
 * A character must stand before the full stop: `.env` has no extension, and `a.b.TS` gives `ts`.
 */
const extensionOf = (name: string) => /.\.([A-Za-z][A-Za-z0-9]{0,11})$/.exec(name)?.[1]?.toLowerCase() ?? ''

/**
 * The wider test: `notes.xyz` passes here but not in isSourceFileName.
 */
export function isFileLikeName(path: string): boolean {
  const name = nameOf(path)
  return PROJECT_FILE_NAMES.has(name) || extensionOf(name) !== ''
}

/**
 * Project names are matched with their case, so `Makefile` passes and `makefile` doesn't.
 */
export function isSourceFileName(path: string): boolean {
  const name = nameOf(path)
  return PROJECT_FILE_NAMES.has(name) || SOURCE_EXTENSIONS.has(extensionOf(name))
}
