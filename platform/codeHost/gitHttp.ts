/**
 * Git over HTTP, behind the platform's rights. Whoever asks shows a key of theirs as a bearer or as a password; a computer
 * that only needs to fetch gets a pass, which opens its repositories for a while and nothing else.
 */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Clock } from '#core/clock.ts'
import { platformTokenPrefix } from '#core/secrets/redact.ts'
import type { Person } from '#platform/account/people.ts'
import { startGit } from './git.ts'
import type { Repositories } from './repositories.ts'

interface Pass {
  owner: Pick<Person, 'id'>
  repositories: readonly string[]
  until: number
  /** It can be pushed to as well. */
  writes: boolean
}

export interface GitHttpNeeds {
  repositories: Repositories
  clock: Clock
  personOf(key: string): Person | null
  /** Where this platform is reached. */
  origin(): string
  log(line: string): void
}

export type GitHttp = ReturnType<typeof createGitHttp>

const place = /^\/git\/([^/]+\/[^/]+?)\.git\/(info\/refs|git-upload-pack|git-receive-pack)$/
const writing = 'git-receive-pack'
const mostBytes = 2 * 1024 ** 3

export function createGitHttp({ repositories, clock, personOf, origin, log }: GitHttpNeeds) {
  const passes = new Map<string, Pass>()

  const keyOf = ({ headers: { authorization = '' } }: IncomingMessage) => {
    const [, kind = '', shown = ''] = /^(Bearer|Basic) (\S+)$/i.exec(authorization) ?? []
    return kind.toLowerCase() === 'basic'
      ? Buffer.from(shown, 'base64')
          .toString()
          .replace(/^[^:]*:/, '')
      : shown
  }

  /** The repository as it is called here; null when this key doesn't open it. */
  async function opened(key: string, repo: string, writes: boolean) {
    const pass = passes.get(key)
    if (pass) {
      const isIn = pass.until > clock.elapsed() && pass.repositories.includes(repo)
      return isIn && (pass.writes || !writes) ? repositories.find(repo, pass.owner) : null
    }
    const person = personOf(key)
    if (!person) return undefined
    return repositories.find(repo, person) ?? (writes ? repositories.add(repo, person) : null)
  }

  const end = (response: ServerResponse, status: number, headers = {}) =>
    void response.writeHead(status, { 'content-type': 'text/plain', ...headers }).end()

  async function serve(request: IncomingMessage, response: ServerResponse, url: URL) {
    const [, repo = '', what = ''] = place.exec(url.pathname) ?? []
    const service = what === 'info/refs' ? url.searchParams.get('service') : what
    const isKnown = service === writing || service === 'git-upload-pack'
    if (!isKnown || request.method !== (what === 'info/refs' ? 'GET' : 'POST')) return end(response, 404)
    const name = await opened(keyOf(request), repo, service === writing)
    // Git asks the person for a password then.
    if (name === undefined) return end(response, 401, { 'www-authenticate': 'Basic realm="Ridavuz"' })
    if (name === null) return end(response, 404)
    await pass(request, response, { name, what, query: url.search.slice(1) })
    // Whoever has pushed can fetch it at once.
    if (what === writing) await repositories.settleHead(name)
    response.end()
  }

  function pass(request: IncomingMessage, response: ServerResponse, asked: Record<'name' | 'what' | 'query', string>) {
    const { headers, method = '' } = request
    const settings = ['-c', 'http.receivepack=true', '-c', `receive.maxInputSize=${mostBytes}`]
    const given = (name: string, value: string | string[] | undefined) => (value ? { [name]: String(value) } : {})
    const git = startGit([...settings, 'http-backend'], {
      ...{ GIT_PROJECT_ROOT: repositories.pathTo(asked.name), GIT_HTTP_EXPORT_ALL: '1' },
      ...{ PATH_INFO: `/${asked.what}`, QUERY_STRING: asked.query, REQUEST_METHOD: method },
      ...given('CONTENT_TYPE', headers['content-type']),
      ...given('CONTENT_LENGTH', headers['content-length']),
      ...given('HTTP_CONTENT_ENCODING', headers['content-encoding']),
      ...given('GIT_PROTOCOL', headers['git-protocol']),
    })
    response.once('close', () => {
      git.kill()
      git.stdout!.destroy()
    })
    request.pipe(git.stdin!.on('error', () => {}))
    git.stderr!.setEncoding('utf8').on('data', (text: string) => log(`${asked.name}: ${text.trim()}`))
    let head = Buffer.alloc(0)
    const hearHead = (chunk: Buffer) => {
      head = Buffer.concat([head, chunk])
      const at = head.indexOf('\r\n\r\n')
      if (at < 0) return
      git.stdout!.off('data', hearHead).pause()
      const lines = head.subarray(0, at).toString().split('\r\n')
      const told = lines.map((line) => line.split(/: ?(.*)/s, 2) as [string, string])
      const status = told.find(([name]) => name === 'Status')?.[1]
      response.writeHead(
        Number.parseInt(status ?? '200', 10),
        Object.fromEntries(told.filter(([name]) => name !== 'Status')),
      )
      response.write(head.subarray(at + 4))
      git.stdout!.pipe(response, { end: false })
    }
    git.stdout!.on('data', hearHead)
    return new Promise<void>((done) => {
      git.once('error', () => done()).once('close', () => done())
    }).then(() => {
      if (!response.headersSent) response.writeHead(500)
    })
  }

  return {
    addressOf: (repo: string) => `${origin()}/git/${repo}.git`,
    /** Opens some of a person's repositories to whoever shows the pass, to fetch from or, if it `writes`, to push to as well. */
    lend(owner: Pick<Person, 'id'>, names: readonly string[], ms: number, writes = false) {
      const key = `${platformTokenPrefix}_key_${randomBytes(32).toString('base64url')}`
      passes.set(key, { owner, repositories: names, until: clock.elapsed() + ms, writes })
      return { key, end: () => void passes.delete(key) }
    },
    /** Null when it is no business of git's. */
    take(request: IncomingMessage, response: ServerResponse): Promise<void> | null {
      const url = URL.parse(request.url ?? '/', 'http://platform')
      return url?.pathname.startsWith('/git/') ? serve(request, response, url) : null
    },
  }
}
