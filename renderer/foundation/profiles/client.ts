/** Reads the documents of agents’ profiles, and changes them. Nothing here throws. */
import type { AgentProfileDocument, SavedAgentProfileDocument } from '#core/engine/profiles.ts'
import { isRecord } from '#core/records/open.ts'
import { ask, type EngineHost } from '#renderer/foundation/failure/ask.ts'
import { type AgentProfileDraft, agentProfileToml } from './draft.ts'
import { AGENT_PROFILE_ID_PATTERN } from './profiles.ts'

/** In words of the Engine; null for an answer that has none. */
function messageIn(body: unknown): string | null {
  const error = isRecord(body) ? body.error : null
  // A plain-text body such as 'not found' gives null here, which is how a read tells a route that
  // nobody serves from a document that is missing.
  const message = isRecord(error) ? error.message : null
  return typeof message === 'string' ? message : null
}

export type AgentProfileRead =
  | { state: 'ready'; document: AgentProfileDocument }
  /** 'unavailable': this Engine has no documents, or nobody answers. */
  | { state: 'missing' | 'refused' | 'unavailable' }

export async function readAgentProfileDocument(api: EngineHost, id: string): Promise<AgentProfileRead> {
  const { answer, body: document } = await ask(api, 'GET /v1/fleet/profiles/{id}/document', { params: { id } })
  if (!answer) return { state: 'unavailable' }
  if (answer.status === 200) {
    // The answer has to be about the id that was asked for, and a writable document needs a path;
    // only a read-only one may have none. An absent body fails the first comparison and so counts
    // as refused.
    const isSound = document?.id === id && (!document.writable || document.path !== null)
    return isSound ? { state: 'ready', document } : { state: 'refused' }
  }
  // This has to come before the look at 404: one with a message means that the document is
  // missing, one without means that the route is.
  if ([405, 501].includes(answer.status) || messageIn(answer.body) === null) return { state: 'unavailable' }
  return { state: answer.status === 404 ? 'missing' : 'refused' }
}

export type AgentProfileSave =
  | { state: 'saved'; document: SavedAgentProfileDocument }
  /** 'unconfirmed': it may have been saved. After both it has to be read again first. */
  | { state: 'conflict' | 'unconfirmed' }
  | { state: 'failed'; detail: string | null }

const longestDetail = 1000

export async function saveAgentProfileDocument(
  api: EngineHost,
  known: AgentProfileDocument,
  text: string,
): Promise<AgentProfileSave> {
  // `ifMatch` carries the revision that the person began from; the Engine's 412 comes back as
  // 'conflict' below.
  const { kind, answer, body } = await ask(api, 'PUT /v1/fleet/profiles/{id}/document', {
    params: { id: known.id },
    body: { text },
    ifMatch: known.revision,
  })
  // Without an answer the text may still have been written, so this must not be told as 'failed'.
  if (!answer) return { state: 'unconfirmed' }
  if (kind === 'done') {
    // Success counts only when the answer repeats what was sent. If 'y' was sent and 'x' comes
    // back, the save stays unconfirmed.
    const isSame =
      body?.id === known.id &&
      body.text === text &&
      body.path === known.path &&
      body.origin === known.origin &&
      body.kind === known.kind
    return isSame ? { state: 'saved', document: body } : { state: 'unconfirmed' }
  }
  if (answer.status === 412) return { state: 'conflict' }
  // The error may be a plain string or a record with a message. Either is cut to 1000 characters;
  // with neither, the detail is null.
  const error = isRecord(answer.body) ? answer.body.error : null
  const detail = typeof error === 'string' ? error : messageIn(answer.body)
  return { state: 'failed', detail: detail?.slice(0, longestDetail) ?? null }
}

export async function deleteAgentProfileDocument(
  api: EngineHost,
  folder: string | null,
  id: string,
): Promise<'deleted' | 'unavailable' | 'failed'> {
  const { kind, answer } = await ask(api, 'DELETE /v1/fleet/profiles/{id}/document', {
    params: { id },
    expectedWorkspace: folder,
  })
  // Here a 404 is 'unavailable' with or without a message, unlike in a read.
  if (!answer || [404, 405, 501].includes(answer.status)) return 'unavailable'
  return kind === 'done' ? 'deleted' : 'failed'
}

/** 'taken': there is such a file, though it may be in no list. */
export type AgentProfileCreation = 'created' | 'invalid' | 'taken' | 'failed'

export async function createAgentProfile(
  api: EngineHost,
  folder: string,
  draft: AgentProfileDraft,
): Promise<AgentProfileCreation> {
  // The trimmed id goes into the check, the path and the text alike. The pattern admits no slash
  // or dot, so the id stays a single file name.
  const id = draft.id.trim()
  if (!AGENT_PROFILE_ID_PATTERN.test(id)) return 'invalid'
  const path = `.ridavuz/agents/${id}.toml`
  const there = await ask(api, 'GET /v1/workspace/files/read', { query: { path }, expectedWorkspace: folder })
  // It is enough that the file can be read; what it holds is not looked at, so a broken one is
  // 'taken' too.
  if (there.kind === 'done') return 'taken'
  // Only a 404 leads on to the write. With a 500, or no answer, nothing is written, since a file
  // might be there.
  if (there.answer?.status !== 404) return 'failed'
  const content = agentProfileToml({ ...draft, id })
  const { kind } = await ask(api, 'PUT /v1/workspace/files', {
    body: { path, content, encoding: 'utf-8' },
    expectedWorkspace: folder,
  })
  return kind === 'done' ? 'created' : 'failed'
}
