/**
 * What git leaves out of a folder. Some of it somebody has made by hand, and nobody else has it: settings with keys, small
 * databases. The rest is what tools make anew wherever it is missing.
 */
import { opendir } from 'node:fs/promises'
import { basename, join } from 'node:path'

/** Never enters what is ignored as a whole, however much lies in there. For `readIgnored`. */
export const listIgnored: readonly string[] = ['ls-files', '-z', '-o', '-i', '--directory', '--exclude-standard']

/** Folders have a "/" at their end. */
export function readIgnored(output: Buffer): string[] {
  const names = output.toString().split('\0').slice(0, -1)
  // Git also names a folder where nothing lies but ignored files, and then those as well. What else comes there counts.
  return names.filter((name, at) => !name.endsWith('/') || !names[at + 1]?.startsWith(name))
}

const packages = 'node_modules bower_components vendor .venv venv .bundle Pods .yarn .pnpm-store deps .direnv'
const builds =
  'target dist build out bin obj _build .next .nuxt .output .svelte-kit .angular .expo .docusaurus .serverless DerivedData CMakeFiles zig-out elm-stuff .stack-work dist-newstyle'
const caches =
  '.cache .turbo .parcel-cache .vite __pycache__ .pytest_cache .mypy_cache .ruff_cache .tox .nox .eggs .gradle .dart_tool .terraform .ipynb_checkpoints .zig-cache zig-cache coverage .nyc_output htmlcov'
const foldersMadeAnew = new Set(`${packages} ${builds} ${caches}`.split(' '))
const filesMadeAnew =
  /\.(py[cod]|o|obj|class|tsbuildinfo|log|pid|sw[op]|tmp)$|^(\.DS_Store|Thumbs\.db|\.coverage|\.(es|style)lintcache|next-env\.d\.ts)$/
/** Tools put one of these into a folder that is all theirs. */
const marksOfTools = new Set(['CACHEDIR.TAG', 'pyvenv.cfg'])

/** By a name from the listing. */
export const isMadeAnew = (name: string): boolean =>
  name.endsWith('/') ? foldersMadeAnew.has(basename(name)) : filesMadeAnew.test(basename(name))

export interface OwnIgnored {
  files: string[]
  /** Of these it would take too long to look at each file, or they are other repositories. With "/" at the end. */
  folders: string[]
  /** Those whose files are among `files`, and what was left out in there because tools make it anew. */
  entered: string[]
  skipped: string[]
}

/** What somebody may have made among the ignored `names`, with at most so many files. */
export async function findOwnIgnored(folder: string, names: Iterable<string>, most: number): Promise<OwnIgnored> {
  const found: OwnIgnored = { files: [], folders: [], entered: [], skipped: [] }
  for (const name of names) {
    const room = most - found.files.length
    const isFolder = name.endsWith('/')
    if ((!isFolder && room <= 0) || isMadeAnew(name)) continue
    if (!isFolder) {
      found.files.push(name)
      continue
    }
    const inside = await lookInto(folder, name, room)
    found.files.push(...(inside?.files ?? []))
    found.skipped.push(...(inside?.skipped ?? []))
    ;(inside ? found.entered : found.folders).push(name)
  }
  return found
}

/** Null where there are more than so many, or another repository. */
async function lookInto(folder: string, name: string, most: number) {
  const files: string[] = []
  const skipped: string[] = []
  const folders = [name]
  let seen = 0
  for (const at of folders) {
    const inner: string[] = []
    const entries = await opendir(join(folder, at), { bufferSize: 200 }).catch(() => null)
    for await (const entry of entries ?? []) {
      if (entry.name === '.git' || ++seen > most) return null
      if (marksOfTools.has(entry.name)) {
        skipped.push(at)
        inner.length = 0
        break
      }
      inner.push(`${at}${entry.name}${entry.isDirectory() ? '/' : ''}`)
    }
    for (const path of inner) (isMadeAnew(path) ? skipped : path.endsWith('/') ? folders : files).push(path)
  }
  return { files, skipped }
}
