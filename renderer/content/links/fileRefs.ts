/** Finds the files of a conversation's folder in links, in code and in plain text. Nothing outside it is ever answered. */
import { percentDecoded } from '#renderer/content/markdown/dialect/linkTargets.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { isFileLikeName, isSourceFileName, PROJECT_FILE_NAMES } from './fileNames.ts'

export interface FileRef {
  /** From the folder, with forward slashes. */
  path: string
  line: number | null
}

type Folder = string | null | undefined

const isPlace = (number: number) => number >= 1 && number <= 1_000_000

/** "/" or a drive: what an absolute path begins with. */
const rootOf = (path: string) => /^(?:[A-Za-z]:)?\//.exec(path)?.[0].toLowerCase()

/** Null where ".." leads above the beginning. */
function normalised(path: string): string | null {
  const names: string[] = []
  for (const name of path.split('/')) {
    if (name === '..' && names.pop() === undefined) return null
    if (name !== '..' && name !== '.' && name !== '') names.push(name)
  }
  return names.join('/')
}

function inside(folder: Folder, path: string, root: string, mac: boolean): string | null {
  const base = folder ? `${folder.replaceAll('\\', '/')}/` : ''
  if (rootOf(base) !== root) return null
  const whole = normalised(path.slice(root.length))
  const start = normalised(base.slice(root.length))
  if (whole === null || start === null) return null
  if (start === '') return whole
  const fold = (text: string) => (mac || root !== '/' ? text.toLowerCase() : text)
  return fold(whole.slice(0, start.length + 1)) === fold(`${start}/`) ? whole.slice(start.length + 1) : null
}

export function resolveWorkspaceFile(reference: string, folder: Folder, mac = isMac): string | null {
  if (/^~|[\0\r\n]|:\/\//.test(reference)) return null
  const written = reference.replaceAll('\\', '/')
  const root = rootOf(written)
  const path = root ? inside(folder, written, root, mac) : normalised(written)
  // Normalising may bring a drive to the front.
  return path && !rootOf(path) && isFileLikeName(path) ? path : null
}

/** "#L12", "#12C3", "#L12-L20" */
const lineFragment = /#L?(\d{1,7})(?:C\d{1,6}|-L?\d{1,7})?$/i
/** ":12", ":12:3" */
const lineSuffix = /:(\d{1,7})(?::\d{1,6})?$/

function lineIn(text: string, form: RegExp): number | null {
  const line = Number(form.exec(text)?.[1])
  return isPlace(line) ? line : null
}

/** The file that a link leads to. */
export function parseFileHref(href: string, folder: Folder): FileRef | null {
  const written = href.trim()
  const fileUrlPath = /^file:\/\/(?:localhost)?(\/.*)$/is.exec(written)?.[1]?.replace(/^\/(?=[A-Za-z]:\/)/, '')
  if (!fileUrlPath && /^[A-Za-z][A-Za-z0-9+.-]+:/.test(written)) return null

  const [, place = '', fragment = ''] = /^([^?#]*)[^#]*(#.*)?$/s.exec(fileUrlPath ?? written) ?? []
  const fragmentLine = fragment.lastIndexOf('#') === 0 ? lineIn(fragment, lineFragment) : null
  const suffixLine = fragmentLine ? null : lineIn(place, lineSuffix)
  const decoded = percentDecoded(suffixLine ? place.replace(lineSuffix, '') : place)
  const path = decoded && resolveWorkspaceFile(decoded, folder)
  if (!decoded || !path) return null
  // A word with a full stop in it may as well be the name of a site.
  const isFile = rootOf(decoded.replaceAll('\\', '/')) || path.includes('/') || isSourceFileName(path)
  return isFile ? { path, line: fragmentLine ?? suffixLine } : null
}

const longestCode = 260
const noPath = /^[-~]|[\s*?$&|;<>()[\]{}'"=`]|:\/\//

/** The file that a piece of inline code names. Most code that looks a little like a path is none. */
export function parseCodeFileRef(text: string, folder: Folder): FileRef | null {
  const written = text.trim()
  if (written.length > longestCode || noPath.test(written)) return null
  const suffix = lineFragment.exec(written) ?? lineSuffix.exec(written)
  const line = suffix && Number(suffix[1])
  const place = written.slice(0, suffix?.index)
  if ((line !== null && !isPlace(line)) || /[#:]/.test(place.replace(/^[A-Za-z]:[\\/]/, ''))) return null

  const path = resolveWorkspaceFile(place, folder)
  return path && isSourceFileName(path) && (path.includes('/') || PROJECT_FILE_NAMES.has(path)) ? { path, line } : null
}

export interface FileRefMatch {
  /** As it is written, with line and column. */
  text: string
  path: string
  line: number
  column: number | null
  startIndex: number
  endIndex: number
}

const longestLine = 4096
const mostRefs = 64
const pathWithLine =
  /(?<=^|[\s([{"'`<,])((?:[A-Za-z]:[\\/]|[./])?[\w@.+\\/-]{1,260}):(\d{1,7})(?::(\d{1,6}))?(?=$|[\s)\]}"'>,;!?])/g
const endsInAddress = /(?::\/\/\S*|(?:https?|file|wss?):)$/i

/** Each "path:line" in a line of plain text. */
export function findFileRefs(text: string, folder: Folder): FileRefMatch[] {
  const refs: FileRefMatch[] = []
  for (const found of text.slice(0, longestLine).matchAll(pathWithLine)) {
    const { 0: written, 1: place = '', index } = found
    const line = Number(found[2])
    const column = found[3] === undefined ? null : Number(found[3])
    const path = resolveWorkspaceFile(place, folder)
    const isInAddress = endsInAddress.test(text.slice(Math.max(0, index - 12), index))
    if (!path || isInAddress || !isPlace(line) || !isPlace(column ?? 1)) continue
    refs.push({ text: written, path, line, column, startIndex: index, endIndex: index + written.length })
    if (refs.length === mostRefs) break
  }
  return refs
}
