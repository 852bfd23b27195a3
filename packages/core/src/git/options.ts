/**
 * How git is asked about a folder that somebody else may have made. Its own settings, and those of modules inside it,
 * can name programs that git runs while it only looks: to find changes, to filter files, to compare them, to fetch
 * what is missing. Host and Engine take the rules from here, so that one of them can't forget what the other knows.
 */

/** Stand before what the person has git do in a folder that they trust: it runs their hooks. */
export const gitOptionsWithHooks: readonly string[] = [
  '--no-pager',
  ...['-c', 'core.fsmonitor=false'],
  ...['-c', 'protocol.ext.allow=never'],
]

/** Stand before the command, always. */
export const gitOptions: readonly string[] = [...gitOptionsWithHooks, '-c', 'core.hooksPath=/dev/null']

/** Stand before a command after which git would tidy up. */
export const gitWithoutCleaning: readonly string[] = ['-c', 'gc.auto=0', '-c', 'maintenance.auto=false']

const looking = [
  ...['check-attr', 'check-ref-format', 'diff', 'for-each-ref', 'hash-object', 'log', 'ls-files', 'merge-base'],
  ...['rev-list', 'rev-parse', 'show-ref', 'status', 'version'],
]

/** Whether a command leaves a repository as it is. One that nobody knows here is taken to write. */
export function gitOnlyLooks(args: readonly string[]): boolean {
  const at = args.findIndex((word, at) => !word.startsWith('-') && args[at - 1] !== '-c')
  const [command = '', ...rest] = args.slice(at)
  if (command === 'config') return rest.some((word) => /^--get(-regexp)?$/.test(word))
  if (command === 'remote') return !rest.length || rest[0] === 'get-url'
  if (command === 'worktree') return rest[0] === 'list'
  if (command === 'symbolic-ref') return rest.filter((word) => !word.startsWith('-')).length === 1
  return looking.includes(command)
}

/** Joins the environment, always: git never asks anybody, and never gets in the way of the person's own git. */
export const gitEnvironment: Readonly<Record<string, string>> = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
  NO_COLOR: '1',
  LC_ALL: 'C',
}

/** Joins the environment of what may need a password: nobody is asked for one, by no window either. */
export const gitNeverAsks: Readonly<Record<string, string>> = {
  GIT_ASKPASS: '',
  SSH_ASKPASS_REQUIRE: 'never',
  GCM_INTERACTIVE: 'never',
}

/** Variables that would lead git to another repository than that of the folder it is started in. */
export const gitPlaceVariables: readonly string[] = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_COMMON_DIR',
  'GIT_INDEX_FILE',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_NAMESPACE',
  'GIT_PREFIX',
  'GIT_CONFIG',
  'GIT_CONFIG_PARAMETERS',
  'GIT_CONFIG_COUNT',
]

/** Follow `diff`, always: what comes out is read by programs. */
export const gitDiffOptions: readonly string[] = [
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  // The form that shows a module's own changes compares them by the rules of that module.
  '--submodule=short',
]

/**
 * A repository's settings can name programs in more places than anybody can list, and so can the person's, which a
 * command that works in the home folder could have changed. So none of them count until the folder is trusted: git gets
 * a folder of ours in place of the one that holds them, with settings made by `gitSettings` and links to all else.
 */
export const gitParts = {
  folders: ['objects', 'refs', 'reftable', 'info', 'logs'],
  files: ['packed-refs', 'shallow'],
} as const

/** Writes, in lines, where a repository lies, where its settings do, and its files, if it has any. Runs nothing. */
export const gitFind: readonly string[] = [
  'rev-parse',
  '--path-format=absolute',
  '--git-dir',
  '--git-common-dir',
  '--show-toplevel',
]

/** Each takes one plain word, which says how files are to be compared. */
const words = [
  'core.autocrlf',
  'core.bare',
  'core.checkstat',
  'core.eol',
  'core.filemode',
  'core.ignorecase',
  'core.longpaths',
  'core.precomposeunicode',
  'core.sparsecheckout',
  'core.sparsecheckoutcone',
  'core.symlinks',
  'core.trustctime',
  'diff.algorithm',
  'extensions.objectformat',
  'extensions.refstorage',
]

/** Files with patterns. Only the person names them. */
const patternFiles = ['core.attributesfile', 'core.excludesfile']

/** Lists what `gitSettings` takes over. Runs nothing. */
export const gitListSettings: readonly string[] = [
  'config',
  '--includes',
  '--show-scope',
  '-z',
  '--get-regexp',
  `^(${[...words, ...patternFiles].join('|').replaceAll('.', '\\.')})$`,
]

/** A file of settings that can't start anything, whatever `listed` holds and whether or not it is whole. */
export function gitSettings(listed: string): string {
  // A clean-up would need all of the repository's settings, and see only the worktree that it is started in.
  const settings = new Map([
    ['diff.autorefreshindex', 'false'],
    ['gc.auto', '0'],
    ['maintenance.auto', 'false'],
  ])
  const parts = listed.split('\0')
  for (let at = 0; at + 1 < parts.length; at += 2) {
    const [scope, setting] = [parts[at]!, parts[at + 1]!]
    const [name = '', value = 'true'] = setting.split(/\n(.*)/s)
    if (words.includes(name) && /^[\w-]*$/.test(value)) settings.set(name, value)
    if (patternFiles.includes(name) && /^(system|global)$/.test(scope)) settings.set(name, value)
  }
  const extended = [...settings.keys()].some((name) => name.startsWith('extensions.'))
  settings.set('core.repositoryformatversion', extended ? '1' : '0')
  return [...settings].map(([name, value]) => `[${name.replace('.', ']\n')} = ${gitQuoted(value)}\n`).join('')
}

/** A value as files of settings have it. */
export const gitQuoted = (value: string) => `"${value.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n')}"`

/** Joins the environment wherever our settings are to be the only ones. */
export const gitWithoutSettings: Readonly<Record<string, string>> = {
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
}

/** Whether git heeds `gitWithoutSettings`, by what `git version` writes. */
export function gitHeedsUs(version: string): boolean {
  const [, major, minor] = /(\d+)\.(\d+)/.exec(version) ?? []
  return Number(major) > 2 || (Number(major) === 2 && Number(minor) >= 32)
}

/** Joins the environment where nothing may be fetched, though a repository says that it is incomplete. */
export const gitWithoutFetching: Readonly<Record<string, string>> = {
  GIT_ALLOW_PROTOCOL: '',
  GIT_NO_LAZY_FETCH: '1',
}

/** For `status` and `diff` without trust: a module would be asked for its changes by its own settings. */
export const gitReadOptions: readonly string[] = ['--ignore-submodules=dirty']
