/** What a cloud computer is made of, as far as pages and platform must agree on it. */

export const ENVIRONMENT_LIMITS = {
  nameMaxChars: 200,
  repositoriesMax: 10,
  setupScriptMaxBytes: 65_536,
  variablesMax: 100,
  variableNameMaxChars: 128,
  variableValueMaxBytes: 32_768,
  domainsMax: 100,
} as const

const REPOSITORY_PATTERN = /^[A-Za-z0-9][\w.-]{0,99}\/[\w.][\w.-]{0,99}$/

/** `owner/name` at the code host. Both also name folders. */
export const isRepository = (repo: string): boolean => REPOSITORY_PATTERN.test(repo) && !/\/\.+$|\.git$/i.test(repo)

/** Where all checkouts of a cloud computer lie. */
export const CHECKOUTS_FOLDER = '/home/user/project'

/** Where a computer with all these repositories has the files of one of them. */
export function checkoutPath(repo: string, all: readonly string[]): string {
  const nameOf = (one: string) => one.slice(one.indexOf('/') + 1)
  const isEachAlone = new Set(all.map((one) => nameOf(one).toLowerCase())).size === all.length
  return `${CHECKOUTS_FOLDER}/${isEachAlone ? nameOf(repo) : repo}`
}
