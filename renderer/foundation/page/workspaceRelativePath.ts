import { isMac } from '#renderer/foundation/state/shared/platform.ts'

/** With forward slashes, and without what Windows puts before long paths. */
const plainPath = (path: string) =>
  path
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/\/\?\/UNC\//i, '//')
    .replace(/^\/\/\?\//, '')

const withoutLastSlashes = (path: string) => path.replace(/(?<!\/)\/+$/, '')

function below(root: string, path: string, mac: boolean): string {
  const ignoresCase = /^(?:[A-Za-z]:(?:\/|$)|\/\/)/.test(root) || (mac && root.startsWith('/'))
  const start = path.slice(0, root.length + 1)
  const isInside = ignoresCase ? start.toLowerCase() === `${root}/`.toLowerCase() : start === `${root}/`
  return root && isInside ? path.slice(start.length) : path
}

/** A path as the Engine wrote it, seen from the folder. Null for what lies outside, or may. */
export function workspaceRelativePath(
  path: string | null | undefined,
  root?: string | null,
  mac = isMac,
): string | null {
  if (!path) return null
  const inside = below(withoutLastSlashes(plainPath(root ?? '')), plainPath(path), mac)
  const relative = withoutLastSlashes(inside.replace(/^(?:\.\/)+/, ''))
  const leadsElsewhere = /^[A-Za-z]:/.test(relative) || relative.split('/').some((name) => /^\.{0,2}$/.test(name))
  return leadsElsewhere ? null : relative
}
