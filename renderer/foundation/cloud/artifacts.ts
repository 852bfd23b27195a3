/** What cloud conversations have made: the platform keeps it, and gives it out only under what it was made under. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { KeptArtifactRef } from '#core/records/files.ts'
import {
  count,
  lenient,
  orElse,
  orNull,
  read,
  record,
  someWords,
  words,
  wordsOrEmpty,
  wordsOrNull,
} from '#core/records/open.ts'
import { ExecutionBinding } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { type Account, platformCall, type PlatformHost, type PlatformResult } from './call.ts'

/**
 * Any status but 'available' fails the whole record. The id is held to the same schema as the
 * artifactId of a reference, so the two can be compared.
 */
const KeptArtifact = record(() => ({
  ...{ id: KeptArtifactRef.shape.artifactId, runId: someWords, name: someWords, status: z.literal('available') },
  ...{ contentType: wordsOrEmpty, size: orNull(count), createdAt: wordsOrNull, runTitle: wordsOrNull },
  source: orNull(record(() => ({ kind: words, path: someWords }))),
  executionBinding: orNull(ExecutionBinding),
}))
export type KeptArtifact = z.output<typeof KeptArtifact>

/** The newest fifty of the person's own. */
export async function fetchRecentArtifacts(
  host: PlatformHost,
  account: Account,
): Promise<PlatformResult<KeptArtifact[]>> {
  const Recent = record(() => ({ artifacts: orElse(lenient(KeptArtifact), []) }))
  const answer = await platformCall(host, 'GET', '/api/artifacts/recent?limit=50', Recent, account)
  // A refusal goes on unchanged; a success is built anew around the bare list, which leaves its
  // etag behind.
  return answer.ok ? { ok: true, value: answer.value.artifacts } : answer
}

/** Its bytes in Base64; null when nobody gives them. */
export async function readKeptArtifact(
  host: Pick<HostApi, 'request'>,
  { runId, artifactId, executionBinding: artifactBinding }: KeptArtifactRef,
  account: Account,
): Promise<string | null> {
  const path = `/api/runs/${encodePathSegment(runId)}/artifacts/${encodePathSegment(artifactId)}/download`
  // Goes to the host directly, because the options of askPlatform have no place for the binding. A
  // rejected request becomes null, like silence.
  const answer = await host
    .request({ target: 'platform', method: 'GET', path, artifactBinding, ...account })
    .catch(() => null)
  // Base64 writes three bytes as four characters, so 87,384 characters hold at most 65,538 bytes;
  // a longer text makes the whole answer unreadable.
  const Download = record(() => ({ artifact: KeptArtifact, contentBase64: z.string().max(87_384) }))
  const found = answer?.status === 200 ? read(Download, answer.body) : null
  // The bytes count only if the answer names both the artifact and the run that were asked for.
  return found?.artifact.id === artifactId && found.artifact.runId === runId ? found.contentBase64 : null
}
