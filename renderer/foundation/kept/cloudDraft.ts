/** Sending a draft to a shared conversation: its files go first, each once. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import { z } from '#core/schema.ts'
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import { checkCloudTextFiles } from '#renderer/foundation/attachments/textFiles.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { FileRef, ModelFields, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { UploadedFile } from './draftRecord.ts'
import type { ComposerResult, PreparedDraft } from './draft.ts'
import { composerOutcome, composerStore, draftScope, flushDraft } from './drafts.ts'

/**
 * The id and version are checked by the shapes that a saved draft uses. One id outside the pattern
 * in `uploaded` would make `SavedDraft` refuse the whole record when it is next read.
 */
const UploadAnswer = z.object({
  file: z.object({ id: UploadedFile.shape.fileId, version: UploadedFile.shape.version }),
})

/**
 * Files go up one after another, in the order of the draft, and the first that fails ends the try.
 * Those before it stay noted in the store, so the next try begins with the one that failed.
 */
export async function sendCloudDraft(
  api: Pick<HostApi, 'request'>,
  accountId: string | null,
  threadId: string,
  commands: Pick<ThreadCommands, 'sendMessage'>,
  prompt: string,
  draft: PreparedDraft,
  effort?: string | null,
  extras?: ModelFields | null,
): Promise<ComposerResult> {
  const refused = (message: string): ComposerResult => ({ kind: 'error', message })
  if (!accountId) return refused(translate('outcome.not_allowed'))
  const problem = checkCloudTextFiles(draft.items)
  if (problem) return refused(problem)

  const scope = draftScope(accountId, threadId)
  const store = composerStore(scope)
  const files: FileRef[] = []
  let hasUploaded = false
  for (const item of draft.items) {
    if (item.kind === 'pasted') continue
    let file = store.getState().uploaded[item.id]
    if (!file) {
      const uploaded = await upload(api, accountId, threadId, item)
      if (typeof uploaded === 'string') return refused(translate(uploaded, { name: item.name }))
      file = uploaded
      hasUploaded = true
      // At once, so that another try goes on from here.
      store.setState((state) => ({ uploaded: { ...state.uploaded, [item.id]: uploaded } }))
    }
    files.push(file)
  }
  // The new file ids lie in the draft's own record. In a try that uploaded something, the message
  // waits until the disk has them.
  if (hasUploaded && !(await flushDraft(scope))) return refused(translate('composer.save_failed'))

  // The key belongs to the draft and not to the try, so sending it again repeats the same
  // operation. Without files the argument is undefined, not an empty list.
  return composerOutcome(
    await commands.sendMessage(prompt, effort, extras, [], draft.operationKey, files.length > 0 ? files : undefined),
  )
}

/** The file of the platform, or why there is none. */
async function upload(
  api: Pick<HostApi, 'request'>,
  accountId: string,
  threadId: string,
  item: Exclude<AttachmentItem, { kind: 'pasted' }>,
): Promise<UploadedFile | TextKey> {
  // A picture carries its type and data itself, a file only in its optional `source`. Without
  // that, no request is made.
  const content = item.kind === 'image' ? item : item.source
  if (!content) return 'composer.cloud_file_format'
  const { mime, dataBase64 } = content
  const answer = await api
    .request({
      target: 'platform',
      method: 'POST',
      path: '/v1/files',
      accountId,
      operationKey: item.id,
      body: { name: item.name, mime, dataBase64, origin: { threadId } },
    })
    .catch(() => null)
  // A rejected request is null here. That, a status such as 503 and a body of another shape all
  // end in the same text key.
  const isTaken = answer?.status === 200 || answer?.status === 201
  const file = isTaken ? UploadAnswer.safeParse(answer.body).data?.file : undefined
  return file ? { fileId: file.id, version: file.version } : 'composer.cloud_file_failed'
}
