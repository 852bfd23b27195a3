/** An artifact that the platform keeps of a cloud run. It is given out only under what the run was made under. */
import type { KeptArtifactRef } from '#core/records/files.ts'
import { ExecutionBinding, type RequestEnvelope, type RequestResult } from '#core/records/requests.ts'
import { encodePathSegment } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { decodeBase64, lastSegment } from './cloudFile.ts'

const sizeLimit = 65_536

/** Only what is needed to be sure of the bytes; the platform says more. */
const KeptArtifactDownload = z.object({
  artifact: z.object({
    id: z.string(),
    runId: z.string().min(1),
    name: z.string().min(1),
    status: z.literal('available'),
    size: z.int().min(0).max(sizeLimit),
    executionBinding: z.object(ExecutionBinding.shape),
  }),
  contentBase64: z.string().max(Math.ceil(sizeLimit / 3) * 4),
})

/** Null when there is no such artifact for this person, or its bytes are not what it says. */
export async function downloadKeptArtifact(
  request: (envelope: RequestEnvelope) => Promise<RequestResult>,
  { runId, artifactId, executionBinding }: KeptArtifactRef,
  accountId: string,
  accountIncarnation: string,
): Promise<{ name: string; bytes: Buffer } | null> {
  const answer = await request({
    target: 'platform',
    method: 'GET',
    path: `/api/runs/${encodePathSegment(runId)}/artifacts/${encodePathSegment(artifactId)}/download`,
    accountId,
    accountIncarnation,
    artifactBinding: executionBinding,
  }).catch(() => null)
  const found = answer?.status === 200 ? KeptArtifactDownload.safeParse(answer.body).data : undefined
  if (!found) return null

  const { artifact, contentBase64 } = found
  const name = lastSegment(artifact.name)
    .replace(/[\0-\x1f\x7f]/g, '')
    .trim()
  const bytes = decodeBase64(contentBase64)
  const fits =
    !['', '.', '..'].includes(name) &&
    artifact.id === artifactId &&
    artifact.runId === runId &&
    artifact.executionBinding.workspaceId === executionBinding.workspaceId &&
    artifact.executionBinding.capabilityVersion === executionBinding.capabilityVersion &&
    artifact.executionBinding.executionAuthority === executionBinding.executionAuthority &&
    bytes?.length === artifact.size
  return fits ? { name, bytes } : null
}
