/** How the platform starts git: for repositories that others have filled, and without anybody's settings. */
import { type ChildProcess, spawn } from 'node:child_process'
import {
  gitEnvironment,
  gitNeverAsks,
  gitOptions,
  gitPlaceVariables,
  gitWithoutCleaning,
  gitWithoutFetching,
  gitWithoutSettings,
} from '#core/git/options.ts'

const nowhereElse = Object.fromEntries(gitPlaceVariables.map((name) => [name, undefined]))

export const startGit = (args: readonly string[], environment: Readonly<Record<string, string>> = {}): ChildProcess =>
  spawn('git', [...gitOptions, ...gitWithoutCleaning, ...args], {
    env: {
      ...{ ...process.env, ...nowhereElse, ...gitEnvironment, ...gitNeverAsks },
      // We look at them ourselves.
      GIT_DEFAULT_REF_FORMAT: 'files',
      ...{ ...gitWithoutSettings, ...gitWithoutFetching, ...environment },
    },
    cwd: '/',
    stdio: ['pipe', 'pipe', 'pipe'],
  })

const longest = 4 * 1024 * 1024

/** What it writes; null when it fails, or writes more than anybody reads. */
export function askGit(repository: string, args: readonly string[], input = ''): Promise<string | null> {
  const git = startGit(['--git-dir', repository, ...args], {
    ...{ GIT_AUTHOR_NAME: 'Ridavuz', GIT_AUTHOR_EMAIL: 'platform@ridavuz.test' },
    ...{ GIT_COMMITTER_NAME: 'Ridavuz', GIT_COMMITTER_EMAIL: 'platform@ridavuz.test' },
  })
  let said = ''
  git.stdout!.setEncoding('utf8').on('data', (text: string) => {
    said += text
    if (said.length > longest) git.kill()
  })
  git.stderr!.resume()
  git.stdin!.on('error', () => {}).end(input)
  return new Promise((done) => {
    git.once('error', () => done(null)).once('close', (code) => done(code === 0 ? said : null))
  })
}
