/** One request of a page to the Engine or the platform, and its answer. */
import { isRouteAllowed } from '#core/routes/allowed.ts'
import { z } from '#core/schema.ts'
import { count, FolderPath, Json, OperationKey, PersonId, SafeId, text, Uuid } from './fields.ts'

export const RequestMethod = z.enum(['GET', 'POST', 'PATCH', 'PUT', 'DELETE'])
export type RequestMethod = z.infer<typeof RequestMethod>

/** What a kept artifact was made under; the platform gives it out again only under the same. */
export const ExecutionBinding = z.strictObject({
  workspaceId: SafeId,
  capabilityVersion: SafeId,
  executionAuthority: SafeId,
})
export type ExecutionBinding = z.infer<typeof ExecutionBinding>

/** The path of a kept artifact's download; the first group is the id of its run. */
export const keptArtifactPath = /^\/api\/runs\/([A-Za-z0-9_.:@-]+)\/artifacts\/artifact_[0-9a-f]{24}\/download$/

export const RequestEnvelope = z
  .strictObject({
    target: z.enum(['engine', 'platform']),
    method: RequestMethod,
    /** With its query. */
    path: text(1, 2048).startsWith('/'),
    body: Json.optional(),
    /** The person the page acts for. */
    accountId: PersonId.optional(),
    /** The window's account when the page built the request; the bridge adds it. */
    accountIncarnation: Uuid.optional(),
    artifactBinding: ExecutionBinding.optional(),
    /** The folder the page believes its window shows; null means none. */
    expectedWorkspace: FolderPath.nullable().optional(),
    operationKey: OperationKey.optional(),
    /** The revision the change is made to. */
    ifMatch: z.union([count(0, 999_999_999), z.string().regex(/^[\x21\x23-\x7e]{1,512}$/)]).optional(),
  })
  .superRefine((envelope, refuse) => {
    const { target, method, path, accountId, accountIncarnation, artifactBinding, expectedWorkspace, ifMatch } =
      envelope
    const no = (field: keyof typeof envelope, message: string) =>
      refuse.addIssue({ code: 'custom', path: [field], message })

    if (typeof ifMatch === 'string' && !isRevisionOf(envelope, ifMatch)) {
      no('ifMatch', 'This revision is not valid for this resource')
    }
    if (expectedWorkspace !== undefined && target !== 'engine') {
      no('expectedWorkspace', 'A workspace expectation belongs to an Engine request')
    }
    if (accountIncarnation && !(target === 'platform' && accountId)) {
      no('accountIncarnation', 'An account incarnation requires a Platform account')
    }
    const keptArtifact = target === 'platform' && method === 'GET' && keptArtifactPath.test(path)
    if (keptArtifact ? !(artifactBinding && accountId && accountIncarnation) : artifactBinding) {
      no('artifactBinding', 'A kept artifact download requires its execution binding and account')
    }
  })
export type RequestEnvelope = z.infer<typeof RequestEnvelope>

/** Revisions of what the platform keeps for an organization or an account. */
const platformRevision = /^mcp-v1-(?:absent|[0-9a-f]{64})$/

/** As the answer names it, in quotes and perhaps with a mark before them; undefined when it is none that a change may name. */
export function revisionIn(tag: string | null): string | undefined {
  const revision = /^(?:W\/)?"(.+)"$/.exec(tag ?? '')?.[1]
  return revision && platformRevision.test(revision) ? revision : undefined
}

/** Which resources know revisions that are texts, and how these look. Numbers pass everywhere. */
function isRevisionOf({ target, method, path }: { target: string; method: string; path: string }, revision: string) {
  if (platformRevision.test(revision)) return true
  if (target !== 'engine' || !isRouteAllowed(target, method, path)) return false
  if (method === 'PUT' && /^\/v1\/fleet\/profiles\/[^/?]+\/document$/.test(path)) return true
  return (
    (method === 'PUT' || method === 'PATCH') &&
    /^\/v1\/(?:vuzez\/soul|ossels\/[^/?]+)$/.test(path) &&
    /^(?:new|[0-9a-f]{64})$/.test(revision)
  )
}

/** The status is the service's, or one of the host's own: 401, 409, 413, 423, 502, 503. */
export const RequestResult = z.strictObject({
  status: z.int(),
  /** What the service answered as JSON, its text where it isn't, null where it is empty. */
  body: Json,
  /** The revision of what was read, where a change must name it. */
  etag: z.string().optional(),
})
export type RequestResult = z.infer<typeof RequestResult>
