/** What the platform tells of setup tests: an environment's setup, run on a fresh computer. */
import { z } from '#core/schema.ts'
import { count, orElse, orNull, read, record, someWords, words, wordsOrNull } from '#core/records/open.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { askPlatform, type PlatformHost } from '#renderer/foundation/cloud/call.ts'
import { environmentRefusalText, readEnvironmentRefusal } from '#renderer/foundation/cloud/environments.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import type { Form } from '#renderer/places/environments/editor/form.ts'

/**
 * A state outside these four makes the whole answer unreadable.
 */
const state = z.enum(['running', 'succeeded', 'failed', 'timed_out'])
/**
 * What a full run and the short one in a log page have in common.
 */
const told = { id: someWords, state, reason: wordsOrNull, durationMs: orNull(z.number()) }

const Run = record(() => ({
  ...told,
  environmentId: words,
  revision: z.union([words, z.number()]),
  phase: wordsOrNull,
  exitCode: orNull(z.int()),
  code: wordsOrNull,
  startedAt: wordsOrNull,
  finishedAt: wordsOrNull,
}))
export type SetupRun = z.output<typeof Run>

const Page = record(() => ({
  run: record(() => told),
  lines: z.array(record(() => ({ n: z.int(), text: words.max(8192), stream: orElse(words, 'out') }))).max(500),
  /** From where to ask on. */
  next: count,
}))
export type SetupLogPage = z.output<typeof Page>

/**
 * Without a run, the address for listing, finding and starting; with one, the address of its log.
 */
const pathTo = (environment: string, run?: string) =>
  `/api/environments/${encodePathSegment(environment)}/setup-tests${run ? `/${encodePathSegment(run)}` : ''}`

const Runs = record(() => ({ runs: z.array(Run).max(20) }))

/** Null when they can't be read. */
export async function listSetupTests(host: PlatformHost, environment: string): Promise<SetupRun[] | null> {
  const answer = await askPlatform(host, 'GET', pathTo(environment))
  const runs = answer?.status === 200 ? read(Runs, answer.body)?.runs : null
  // A single run of another environment discards the whole list. An empty list passes and stays
  // distinct from null.
  return runs?.every(({ environmentId }) => environmentId === environment) ? runs : null
}

const Started = record(() => ({ run: Run }))
/**
 * Null here is a real answer: the platform knows no run under that key.
 */
const Found = record(() => ({ run: Run.nullable() }))

/** The run that was started under a key. */
export async function findSetupTest(
  host: PlatformHost,
  environment: string,
  operationKey: OperationKey,
): Promise<{ kind: 'found'; run: string } | { kind: 'missing' | 'unknown' }> {
  const answer = await askPlatform(host, 'GET', pathTo(environment), { operationKey })
  const found = answer?.status === 200 ? read(Found, answer.body) : null
  // An unreadable answer must not pass for 'missing', since the caller forgets a refused start on
  // 'missing'.
  if (!found || (found.run && found.run.environmentId !== environment)) return { kind: 'unknown' }
  return found.run ? { kind: 'found', run: found.run.id } : { kind: 'missing' }
}

/** Variables are those that are saved. */
export const setupTestBody = ({ repositories, script, network, domains, size }: Form): string =>
  JSON.stringify({
    ...{ repositories, setup: { script } },
    ...(network && { network: { preset: network, domains } }),
    ...(size && { size }),
    euComputeOptIn: true,
  })

/**
 * Tells three outcomes apart. 'unknown' covers whatever leaves open if a run has begun, so that
 * the caller can send the same body again under the same key.
 */
export async function startSetupTest(
  host: PlatformHost,
  environment: string,
  body: string,
  operationKey: OperationKey,
): Promise<
  { kind: 'started'; run: string } | { kind: 'refused'; code: string; message: string } | { kind: 'unknown' }
> {
  // The body was kept as text and is parsed here; text that isn't JSON throws.
  const answer = await askPlatform(host, 'POST', pathTo(environment), { body: JSON.parse(body), operationKey })
  // No answer at all counts as status 0, which is neither a success nor a final refusal.
  const { status = 0 } = answer ?? {}
  const run = status === 200 || status === 202 ? read(Started, answer?.body)?.run : null
  if (run?.environmentId === environment) return { kind: 'started', run: run.id }
  const refusal = readEnvironmentRefusal(answer)
  const { code, problems } = refusal
  const message = problems.length > 0 ? environmentRefusalText(refusal) : refusal.message
  // 409 and 422 are final. 401, 408, 500 and 0 are not, as the same request may still succeed
  // later.
  const isFinal = status >= 400 && status < 500 && status !== 401 && status !== 408
  return isFinal && code && message ? { kind: 'refused', code, message } : { kind: 'unknown' }
}

/**
 * Terminal sequences such as colours: `\x1b[31m1\x1b[0m` becomes `1`. Each line is treated alone,
 * so a sequence split over two lines stays.
 */
const escapes = /\x1b\[[\d;?]*[A-Za-z]/g

/** Null when it can't be read. */
export async function readSetupLog(
  host: PlatformHost,
  environment: string,
  run: string,
  after: number,
): Promise<SetupLogPage | null> {
  const answer = await askPlatform(host, 'GET', `${pathTo(environment, run)}?after=${after}`)
  const page = answer?.status === 200 ? read(Page, answer.body) : null
  // Also catches the unreadable page, whose id is undefined here.
  if (page?.run.id !== run) return null
  return { ...page, lines: page.lines.map((line) => ({ ...line, text: line.text.replace(escapes, '') })) }
}
