/**
 * A code host on this computer: bare repositories with pull requests, and a stand-in for its command-line program. Put
 * `path` first in the `PATH` of whatever should find that program.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const program = fileURLToPath(new URL('./gh.mjs', import.meta.url))

export type CodeHost = ReturnType<typeof startCodeHost>

/** Files of a commit, by path. Null removes one. */
export type Files = Record<string, string | null>

/** As the code host tells it: a run of a check has a status and, at its end, a conclusion. */
export interface HostedCheck {
  name: string
  status?: string
  conclusion?: string | null
  workflowName?: string
  detailsUrl?: string
}

export interface HostedPull {
  number: number
  title: string
  state: 'OPEN' | 'MERGED'
  head: string
  base: string
  checks: HostedCheck[] | null
  [more: string]: unknown
}

const identity = Object.fromEntries(
  ['AUTHOR', 'COMMITTER'].flatMap((who) => [
    [`GIT_${who}_NAME`, 'Grace'],
    [`GIT_${who}_EMAIL`, 'grace@example.com'],
  ]),
)

export function startCodeHost() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'ridavuz-host-')))
  const path = join(root, 'bin')
  const signedOut = join(root, 'signed-out')
  mkdirSync(path)
  writeFileSync(join(path, 'gh'), `#!/bin/sh\nexec '${process.execPath}' '${program}' '${root}' "$@"\n`, {
    mode: 0o755,
  })

  /** `name` is "owner/name". Its branch `main` begins with these files. */
  function createRepository(name: string, files: Files = { 'README.md': `# ${name}\n` }) {
    const url = join(root, 'repositories', `${name}.git`)
    const file = join(root, 'repositories', `${name}.json`)
    mkdirSync(dirname(url), { recursive: true })
    const run = (folder: string, ...args: string[]) =>
      execFileSync('git', args, {
        cwd: folder,
        env: { ...process.env, ...identity },
        encoding: 'utf8',
        stdio: 'pipe',
      }).trim()
    run(root, 'init', '-q', '--bare', '-b', 'main', url)
    const methods = { squashMergeAllowed: true, mergeCommitAllowed: true, rebaseMergeAllowed: true }
    const read = (): { pulls: HostedPull[]; methods: typeof methods } => JSON.parse(readFileSync(file, 'utf8'))
    const write = (data: object) => writeFileSync(file, JSON.stringify(data, null, 2))
    write({ defaultBranch: 'main', methods, pulls: [] })

    /** What somebody else pushes. A new branch begins where `main` stands. Answers the commit. */
    function push(branch: string, files: Files, { ref = `refs/heads/${branch}` } = {}): string {
      const work = mkdtempSync(join(root, 'work-'))
      run(root, 'clone', '-q', url, work)
      const known = run(url, 'for-each-ref', ref) !== ''
      if (known) run(work, 'fetch', '-q', 'origin', ref)
      if (known) run(work, 'checkout', '-q', '--detach', 'FETCH_HEAD')
      for (const [path, text] of Object.entries(files)) {
        const place = join(work, path)
        mkdirSync(dirname(place), { recursive: true })
        if (text === null) rmSync(place)
        else writeFileSync(place, text)
      }
      run(work, 'add', '--all')
      run(work, 'commit', '-q', '-m', `Change ${Object.keys(files).join(', ')}`)
      run(work, 'push', '-q', 'origin', `HEAD:${ref}`)
      const commit = run(work, 'rev-parse', 'HEAD')
      rmSync(work, { recursive: true })
      return commit
    }
    push('main', files)

    return {
      name,
      /** What to clone it from. */
      url,
      push,
      /** Git in the repository itself. */
      git: (...args: string[]) => run(url, ...args),
      pulls: () => read().pulls,
      /** Somebody asks for their change to be taken; `fork` is whose copy of the repository it lies in. */
      openPull(change: { title: string; head: string; files: Files; fork?: string; checks?: HostedCheck[] | null }) {
        const { title, head, files, fork = null, checks = [] } = change
        const data = read()
        const number = data.pulls.length + 1
        const ref = `refs/pull/${number}/head`
        if (fork === null) {
          push(head, files)
          run(url, 'symbolic-ref', ref, `refs/heads/${head}`)
        } else push(head, files, { ref })
        const words = { body: '', draft: false, author: fork ?? 'grace', updatedAt: new Date().toISOString() }
        data.pulls.push({ ...words, number, title, head, base: 'main', state: 'OPEN', fork, checks })
        write(data)
        return number
      },
      setChecks(number: number, checks: HostedCheck[] | null) {
        const data = read()
        data.pulls.find((pull) => pull.number === number)!.checks = checks
        write(data)
      },
      allowMerges(allowed: Partial<typeof methods>) {
        const data = read()
        write({ ...data, methods: { ...data.methods, ...allowed } })
      },
    }
  }

  return {
    path,
    /** A whole `PATH` with the program in front. */
    pathBefore: (others = process.env['PATH'] ?? '') => `${path}${delimiter}${others}`,
    createRepository,
    signOut: () => writeFileSync(signedOut, ''),
    signIn: () => rmSync(signedOut, { force: true }),
    close: () => rmSync(root, { recursive: true, force: true }),
  }
}
