/** Which files a search looks into, as a person writes it: "src/, *.{ts,tsx}". */

export interface GlobFilters {
  include: RegExp[]
  exclude: RegExp[]
}

export const compileGlobFilters = (include = '', exclude = ''): GlobFilters => ({
  include: parseGlobList(include).map(globToRegex),
  exclude: parseGlobList(exclude).map(globToRegex),
})

/** `path` is the way from the searched folder, with "/". */
export const pathPassesGlobs = (path: string, { include, exclude }: GlobFilters) =>
  (include.length === 0 || include.some((glob) => glob.test(path))) && !exclude.some((glob) => glob.test(path))

/** Whether nothing in a folder can pass. A file that nobody has stands for all that are in there. */
export const folderExcludedByGlobs = (folder: string, { exclude }: GlobFilters) =>
  exclude.some((glob) => glob.test(folder) || glob.test(`${folder}/__vl_probe__`))

export function parseGlobList(text: string): string[] {
  return splitOutsideBraces(text).flatMap((piece) => {
    const glob = piece
      .trim()
      .replaceAll('\\', '/')
      .replace(/^(?:\.\/)+/, '')
      .replace(/^\/+/, '')
    if (!glob || glob.includes('\0')) return []
    return expandBraces(glob.endsWith('/') ? `${glob}**` : glob)
  })
}

function splitOutsideBraces(text: string): string[] {
  const pieces = ['']
  let depth = 0
  for (const character of text) {
    if (character === '{') depth++
    if (character === '}' && depth > 0) depth--
    if (character === ',' && depth === 0) pieces.push('')
    else pieces[pieces.length - 1] += character
  }
  return pieces
}

function expandBraces(glob: string): string[] {
  const [whole, before = '', choices = '', after = ''] = /^([^{]*)\{([^}]*)\}(.*)$/s.exec(glob) ?? []
  if (whole === undefined) return glob ? [glob] : []
  return choices.split(',').flatMap((choice) => expandBraces(before + choice + after))
}

const parts: Record<string, string> = { '**/': '(?:.+/)?', '**': '.*', '*': '[^/]*', '?': '[^/]' }

/** A pattern without "/" is that of a name, wherever it lies. */
export function globToRegex(glob: string): RegExp {
  const source = glob.replace(/\*\*\/|\*\*|[*?]|[.+^${}()|[\]\\]/g, (found) => parts[found] ?? `\\${found}`)
  return new RegExp(`${glob.includes('/') ? '^' : '(?:^|.*/)'}${source}$`)
}
