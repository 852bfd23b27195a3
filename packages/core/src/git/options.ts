/**
 * How git is asked about a folder that somebody else may have made. Its own settings, and those of modules inside it,
 * can name programs that git runs while it only looks: to find changes, to filter files, to compare them, to fetch
 * what is missing. Host and Engine take the rules from here, so that one of them can't forget what the other knows.
 */

/** Stand before the command, always. */
export const gitOptions: readonly string[] = [
  ...['-c', 'core.fsmonitor=false'],
  ...['-c', 'core.hooksPath=/dev/null'],
  ...['-c', 'protocol.ext.allow=never'],
]

/** Joins the environment, always: git never asks anybody, and never gets in the way of the person's own git. */
export const gitEnvironment: Readonly<Record<string, string>> = {
  GIT_TERMINAL_PROMPT: '0',
  GIT_OPTIONAL_LOCKS: '0',
  NO_COLOR: '1',
  LC_ALL: 'C',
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

/** Lists the settings that `gitWithoutTrust` has to know. */
export const gitListFilters: readonly string[] = [
  'config',
  '--includes',
  '--name-only',
  '-z',
  '--get-regexp',
  '^filter\\.',
]

/**
 * What comes on top while the person has not said that they trust the folder. Files that a filter keeps in another form
 * may then show as changed. `filters` is what `gitListFilters` wrote; it ends with code 1 when there are none.
 */
export function gitWithoutTrust(filters: string) {
  const options: string[] = []
  for (const name of new Set(filters.split('\0').map((setting) => setting.slice(0, setting.lastIndexOf('.'))))) {
    if (!name.startsWith('filter.')) continue
    for (const [member, value] of filterMembers) {
      // `-c` takes the first "=" for the end of the name, so that a filter called "a=b" would go on working.
      if (name.includes('='))
        options.push(`--config-env=${name}.${member}=${value ? 'GIT_FILTER_NO' : 'GIT_FILTER_NONE'}`)
      else options.push('-c', `${name}.${member}=${value}`)
    }
  }
  return {
    options,
    /** For `status` and `diff`. */
    readOptions: ['--ignore-submodules=dirty'],
    environment: {
      GIT_FILTER_NONE: '',
      GIT_FILTER_NO: 'false',
      // A repository can say that it is incomplete, and by which program the rest is fetched.
      GIT_ALLOW_PROTOCOL: '',
      GIT_NO_LAZY_FETCH: '1',
    },
  }
}

const filterMembers = [
  ['clean', ''],
  ['smudge', ''],
  ['process', ''],
  ['required', 'false'],
] as const
