import { isAbsolute, relative, resolve, sep } from 'node:path'
import { gitWithoutFetching } from '#core/git/options.ts'
import type { SearchMatch, TextSearchResult } from '#core/records/files.ts'
import { pathPassesGlobs } from '#core/search/globs.ts'
import { clipMatchLine } from '#core/search/lines.ts'
import type { Tools } from '#main/run/tool.ts'
import type { Search } from './query.ts'

const settings = ['core.fsmonitor=false', 'core.hooksPath=/dev/null', 'core.pager=cat', 'core.quotePath=false']
/** Names come as they are and from the folder on, whatever the person's own settings say. */
const format = ['--no-textconv', '-n', '-I', '--column', '--no-color', '--untracked', '-z', '--no-full-name']

/** Null when git can't say: then somebody else has to look. */
export async function gitGrepSearch(search: Search, tools: Tools): Promise<TextSearchResult | null> {
  const { root, query, options, maxMatches, maxDepth } = search
  const { regex, wholeWord, caseSensitive, signal } = options
  const run = async (mode: string): Promise<TextSearchResult | null> => {
    const args = [
      ...['--no-pager', ...settings.flatMap((setting) => ['-c', setting]), 'grep', ...format, mode],
      ...(wholeWord ? ['-w'] : []),
      ...(caseSensitive ? [] : ['-i']),
      ...(options.maxDepth === undefined ? [] : ['--max-depth', `${maxDepth}`]),
      ...['--max-count', `${maxMatches + 1}`, '-e', query, '--', ...gitPathspecs(search)],
    ]
    const limits = { limitMs: 3000, outputLimit: 4 * 1024 * 1024, signal }
    const environment = { GIT_OPTIONAL_LOCKS: '0', ...gitWithoutFetching }
    const said = await tools.run('git', args, { folder: root, environment, ...limits })
    const wasCut = said.timedOut || said.tooLong
    if (signal?.aborted || (said.exitCode === 1 && !wasCut)) return { matches: [], truncated: false }
    if (!said.ok && !(wasCut && said.stdout)) return null
    const found = parseGitGrepOutput(said.stdout, search)
    return { ...found, truncated: found.truncated || wasCut }
  }
  if (!regex) return run('-F')
  // The other kind of expression has no such signs, and would look for the letters.
  return (await run('-P')) ?? (/\\[dwsb]/i.test(query) ? null : run('-E'))
}

function gitPathspecs({ include, exclude }: Search): string[] {
  const anywhere = (glob: string) => (glob.includes('/') ? glob : `**/${glob}`)
  const wanted = include.map((glob) => `:(glob)${anywhere(glob)}`)
  const others = exclude.map((glob) => `:(exclude,glob)${anywhere(glob)}`)
  return [...(wanted.length === 0 && others.length > 0 ? ['.'] : wanted), ...others]
}

export function parseGitGrepOutput(
  output: string,
  { root, filters, maxMatches }: Pick<Search, 'root' | 'filters' | 'maxMatches'>,
): TextSearchResult {
  const matches: SearchMatch[] = []
  for (const [, name = '', line, column, text = ''] of output.matchAll(/^([^\0\n]+)\0(\d+)[:\0](\d+)[:\0](.*)$/gm)) {
    const path = safeRelativePath(root, name)
    if (path === null || !pathPassesGlobs(path, filters) || Number(line) < 1 || Number(column) < 1) continue
    if (matches.length >= maxMatches) return { matches, truncated: true }
    matches.push({ path, line: Number(line), column: Number(column), text: clipMatchLine(text) })
  }
  return { matches, truncated: false }
}

/** The way from the folder to a file in it, with "/"; null for any other. */
export function safeRelativePath(root: string, reported: string): string | null {
  const path = reported.replaceAll('\\', '/')
  if (!path || path.includes('\0') || /^(\/|[A-Za-z]:)/.test(path)) return null
  const way = relative(root, resolve(root, path))
  if (!way || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) return null
  return way.split(sep).join('/')
}
