/** Where plugins come from, as the person or a catalog writes it. */
import { isAbsolute, resolve } from 'node:path'

export type Source =
  | { kind: 'folder'; path: string }
  | { kind: 'repository'; url: URL }
  | { kind: 'archive'; url: URL }
  | { kind: 'package'; name: string; version: string | null }

export function parseSource(text: string, home: string): Source | null {
  const given = text.trim()
  // People also copy the address of its page.
  const [, repository] =
    /^(?:github:|https:\/\/github\.com\/)([\w-][\w.-]*\/[\w-][\w.-]*?)(?:\.git)?\/?$/.exec(given) ?? []
  if (repository) return { kind: 'repository', url: new URL(`https://github.com/${repository}.git`) }
  const [, name, version = null] = /^npm:((?:@[\w-][\w.-]*\/)?[\w-][\w.-]*)(?:@([\w.+-]+))?$/.exec(given) ?? []
  if (name) return { kind: 'package', name, version }
  const path = given.replace(/^~(?=[/\\])/, () => home)
  if (isAbsolute(path)) return { kind: 'folder', path: resolve(path) }
  const url = URL.parse(given)
  if (url?.protocol !== 'https:' || url.username || url.password) return null
  return { kind: url.pathname.endsWith('.git') ? 'repository' : 'archive', url }
}

/** Whether one can take the other's place: the same, but for its version. */
export function isSameSource(one: string, other: string, home: string): boolean {
  const [place, otherPlace] = [one, other].map((text) => JSON.stringify({ ...parseSource(text, home), version: null }))
  return place === otherPlace
}
