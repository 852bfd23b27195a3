/** Saves files of the work to where the person wants them on this computer. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { read } from '#core/records/open.ts'
import type { CloudFile, KeptArtifactRef, SaveOutcome } from '#core/records/files.ts'
import type { Account } from '#renderer/foundation/cloud/call.ts'
import { threadScope } from '#renderer/foundation/engine/threadReads.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { WorkspaceFileContent } from '#renderer/foundation/state/shared/files.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ThreadCommands } from '#renderer/foundation/thread/commandTypes.ts'

/** What the person is told. */
export interface SaveNotice {
  title: string
  description?: string
}

type ReadFile = ThreadCommands['readFile']

const notDone = (): SaveNotice => ({ title: translate('actions.not_done') })

const failed = () => 'failed' as const

/** Null when they thought better of it. */
function noticeOf(outcome: SaveOutcome): SaveNotice | null {
  if (outcome === 'cancelled') return null
  return outcome === 'saved' ? { title: translate('editor.saved') } : notDone()
}

const lastPart = (path: string) => path.split('/').at(-1) || path

/** A file of this computer. The host reads it itself, however long it is. */
export async function saveWorkspaceFileCopy(
  api: Pick<HostApi, 'saveFileCopy'> & EngineHost,
  path: string,
  readThread: string | null,
  madeIn: string | null = null,
): Promise<SaveNotice | null> {
  const { thread_id } = await threadScope(api, readThread)
  const scope = thread_id ? `&thread_id=${encodeURIComponent(thread_id)}` : ''
  const folder = madeIn ? `&made_in=${encodeURIComponent(madeIn)}` : ''
  const asked = `/v1/workspace/files/read?path=${encodeURIComponent(path)}${scope}${folder}`
  return noticeOf(await api.saveFileCopy(asked, lastPart(path)).catch(failed))
}

/** A file of a shared conversation, which only the conversation can read. */
export async function readCloudFile(readFile: ReadFile, path: string): Promise<CloudFile | 'too_large' | 'failed'> {
  const answer = await readFile(path).catch(() => null)
  const file = answer?.status === 200 ? read(WorkspaceFileContent, answer.body) : null
  if (file?.path !== path) return 'failed'
  if (file.truncated || file.preview_unavailable) return 'too_large'
  const { content, encoding, revision = null, size = null } = file
  return { path, content, encoding, revision, size }
}

export async function saveCloudFileCopy(
  api: Pick<HostApi, 'saveCloudFile'>,
  readFile: ReadFile,
  path: string,
): Promise<SaveNotice | null> {
  const file = await readCloudFile(readFile, path)
  if (file === 'too_large') return { title: translate('files.save_too_large') }
  return file === 'failed' ? notDone() : noticeOf(await api.saveCloudFile(file).catch(failed))
}

/** Of what a cloud conversation has made. The host fetches it itself. */
export const saveKeptFile = async (
  api: Pick<HostApi, 'saveKeptArtifact'>,
  file: KeptArtifactRef,
  { accountId, accountIncarnation }: Account,
): Promise<SaveNotice | null> => noticeOf(await api.saveKeptArtifact(file, accountId, accountIncarnation).catch(failed))

/** A picture that lies in no file: its bytes are in the page, in base64. */
export const savePicture = async (
  api: Pick<HostApi, 'saveCloudFile'>,
  path: string,
  content: string,
): Promise<SaveNotice | null> =>
  noticeOf(await api.saveCloudFile({ path, content, encoding: 'base64', revision: null, size: null }).catch(failed))

/** Several of them, into one folder. */
export async function saveCloudFileCopies(
  api: Pick<HostApi, 'saveCloudFiles'>,
  readFile: ReadFile,
  paths: readonly string[],
): Promise<SaveNotice | null> {
  if (paths.length === 0) return notDone()
  const files: CloudFile[] = []
  for (const path of paths) {
    const file = await readCloudFile(readFile, path)
    if (typeof file !== 'string') files.push(file)
  }
  if (files.length === 0) return { ...notDone(), description: translate('files.save_missed') }
  const outcome = await api.saveCloudFiles(files).catch(failed)
  if (typeof outcome === 'string') return noticeOf(outcome)
  const { saved, kept, folder } = outcome
  const missed = paths.length - files.length + outcome.failed
  const title = translate('files.saved_count', {
    ...{ saved: formatNumber(saved), total: formatNumber(paths.length), folder },
  })
  const more = [kept > 0 && translate('files.save_kept'), missed > 0 && translate('files.save_missed')].filter(Boolean)
  return more.length > 0 ? { title, description: more.join(' ') } : { title }
}
