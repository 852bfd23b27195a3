/** For tests: a folder with files, as the Engine reads and writes them. */
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import type { World } from '#renderer/foundation/state/testing/world.ts'

/** A text, or the bytes of something else in base64. */
type Content = string | { base64: string }

const refused = (status: number): RequestResult => ({ status, body: { error: { code: 'no', message: 'No.' } } })

export function createDisk(first: Record<string, Content>) {
  const files = new Map(Object.entries(first))
  const log: string[] = []
  const state = { isSlow: null as Promise<void> | null, longest: Infinity }
  const reads = { beginning: 0, whole: 0 }
  /** Each content has a name of its own. */
  const names: string[] = []
  function revisionOf(content: Content) {
    const key = JSON.stringify(content)
    if (!names.includes(key)) names.push(key)
    return `${names.indexOf(key)}`.padStart(64, '0')
  }

  function read(query: URLSearchParams): RequestResult {
    const path = query.get('path')!
    reads[query.has('limit') ? 'beginning' : 'whole']++
    const file = files.get(path)
    if (file === undefined) return refused(404)
    const isText = typeof file === 'string'
    const whole = isText ? file : file.base64
    const content = whole.slice(0, Number(query.get('limit') ?? state.longest))
    const encoding = isText ? 'utf-8' : 'base64'
    const size = isText ? new Blob([whole]).size : atob(whole).length
    return ok({ path, content, encoding, truncated: content !== whole, revision: revisionOf(file), size })
  }

  function write({ body }: RequestEnvelope): RequestResult {
    const { path, content, expected_revision: expected } = body as Record<string, string>
    const file = files.get(path!)
    log.push(path!)
    if (file === undefined ? expected !== undefined : revisionOf(file) !== expected) return refused(409)
    files.set(path!, content!)
    return ok({ path, revision: revisionOf(content!) })
  }

  return {
    files,
    /** `isSlow`: writing takes until this is done. Of more letters than `longest` only the first are read. */
    state,
    /** What was written, in its order. */
    log,
    /** How often. */
    reads,
    /** Before what the world says otherwise. */
    serve(world: World) {
      const { answer } = world
      world.answer = (line, request) => {
        const { pathname, searchParams } = new URL(line.slice(line.indexOf(' ') + 1), 'http://engine')
        if (pathname === '/v1/workspace/files/read') return read(searchParams)
        if (line.startsWith('PUT /v1/workspace/files')) {
          return state.isSlow ? state.isSlow.then(() => write(request)) : write(request)
        }
        return answer(line, request)
      }
    },
  }
}
