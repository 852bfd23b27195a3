/**
 * Saves to disk what a page can't: pages have no files of their own. The person says where, and only what the host has
 * fetched or checked itself is written.
 */
import type { Handlers } from '#core/channels/types.ts'
import type { CloudFile, SavedFiles, SaveOutcome } from '#core/records/files.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import type { AllowedPath } from '#core/routes/allowed.ts'
import { parseUrl } from '#core/web.ts'
import type { Shell } from '#desktop/shell.ts'
import type { RaiseFence } from '#main/bridge/fence.ts'
import type { ForwardRequest } from '#main/bridge/requests.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { cloudFileTarget, decodeCloudFile, lastSegment } from './cloudFile.ts'
import { downloadKeptArtifact } from './keptArtifact.ts'
import { chunkLimit, readWorkspaceFileChunks } from './workspaceFile.ts'
import { fillNewFile, replaceFile, saveCopyNoOverwrite, writeExportFile } from './writing.ts'

/**
 * What the saves take from the host: dialogs, checks on whoever asked, and the way to the Engine.
 */
export interface TransferNeeds {
  shell: Pick<Shell, 'dialogs'>
  fence: RaiseFence
  forwardRequest: ForwardRequest
  /**
   * Compared with the incarnation that a page sends along; once the two differ, its save is
   * refused.
   */
  accountIncarnation(window: WindowContext): string | null
  /** Whether anybody can tell who is signed in; asks anew when that was long ago. */
  isPersonKnown(window: WindowContext): Promise<boolean>
  logError(context: string, error: unknown): void
}

/** What one choice of a folder may write. */
const budgetBytes = 134_217_728

export function createTransfers(needs: TransferNeeds) {
  const { shell, fence, forwardRequest, accountIncarnation, isPersonKnown, logError } = needs
  const ask = ({ window }: WindowContext, name: string) => shell.dialogs.save(window, { name })

  /** A failure to write is an answer; the log has the reason. */
  async function attempt(context: string, save: () => Promise<SaveOutcome>): Promise<SaveOutcome> {
    try {
      // The await matters: returned bare, a rejected promise would pass this catch by.
      return await save()
    } catch (error) {
      logError(context, error)
      return 'failed'
    }
  }

  async function saveCloudFile(context: WindowContext, file: CloudFile): Promise<SaveOutcome> {
    const bytes = decodeCloudFile(file)
    // Decoded before the dialog opens, so nobody is asked where to put a file that can't be
    // written.
    if (!bytes || context.window.closed) return 'failed'
    const path = await ask(context, lastSegment(file.path))
    if (path === null) return 'cancelled'
    // `writeExportFile` runs this guard before the temporary file is made and again after its
    // bytes are on disk. A window closed in between leaves whatever stood at `path`.
    return attempt('save cloud file', () => writeExportFile(path, bytes, () => !context.window.closed, 0o644))
  }

  async function saveCloudFiles(context: WindowContext, files: CloudFile[]) {
    if (context.window.closed) return 'failed'
    const folder = await shell.dialogs.chooseFolder(context.window, { create: true })
    if (folder === null) return 'cancelled'
    // Every file raises exactly one of the three counters, so they add up to `files.length`.
    const counts: SavedFiles = { folder: lastSegment(folder), saved: 0, kept: 0, failed: 0 }
    let left = budgetBytes
    for (const file of files) {
      // Measured on the encoded text, so a file over the budget is never decoded. With 134,217,728
      // bytes to start, one of 100,000,000 leaves 34,217,728: the next of 40,000,000 fails, and a
      // later one of 30,000,000 still fits.
      const size = Buffer.byteLength(file.content, file.encoding === 'base64' ? 'base64' : 'utf8')
      const target = size <= left ? cloudFileTarget(folder, file.path) : null
      const bytes = target === null ? null : decodeCloudFile(file)
      // Charged before the write, so a file that ends as kept or failed uses up its share too.
      if (bytes) left -= bytes.length
      // A closed window doesn't break off the loop: the files that remain are counted as failed.
      if (target === null || !bytes || context.window.closed) {
        counts.failed++
        continue
      }
      try {
        // The outcome, 'saved', 'kept' or 'failed', is itself the name of the counter.
        counts[await saveCopyNoOverwrite(folder, target, bytes)]++
      } catch (error) {
        logError('save cloud files', error)
        counts.failed++
      }
    }
    return counts
  }

  async function saveFileCopy(context: WindowContext, readPath: string, name: string): Promise<SaveOutcome> {
    // Taken before the dialog, so that the same window and folder can be checked after the last
    // byte.
    const before = fence(context)
    // The base only makes a relative path parseable. A full URL to another origin keeps its own
    // and fails the check below.
    const read = parseUrl(readPath, 'http://127.0.0.1')
    const isRead =
      read?.origin === 'http://127.0.0.1' &&
      read.pathname === ('/v1/workspace/files/read' satisfies AllowedPath) &&
      !readPath.includes('#') &&
      read.searchParams.get('path')
    if (!isRead || before.folder === null || !before.holds('window')) return 'failed'
    const path = await ask(context, lastSegment(name))
    if (path === null) return 'cancelled'
    const fetchChunk = (offset: number) => {
      // Changes the one shared URL, so chunks must be fetched one after another. Other query
      // parameters stay. With full chunks, 10,000,000 bytes are asked for at 0, 4,194,304 and
      // 8,388,608.
      read.searchParams.set('offset', `${offset}`)
      read.searchParams.set('limit', `${chunkLimit}`)
      return forwardRequest(context, {
        target: 'engine',
        method: 'GET',
        path: read.pathname + read.search,
        expectedWorkspace: before.folder,
      })
    }
    return attempt('save file copy', () =>
      replaceFile(path, 'copy', async (written) => {
        // False, for an incomplete file or a changed window or folder, makes `replaceFile` drop
        // the temporary file and leave `path` alone.
        const whole = await fillNewFile(written, 0o600, (write) => readWorkspaceFileChunks(fetchChunk, write))
        return whole && before.holds('window', 'folder')
      }),
    )
  }

  return {
    handlers: {
      async 'vl:save-kept-artifact'(context, artifact, person, incarnation) {
        await isPersonKnown(context)
        const before = fence(context)
        // Synchronous, so it judges by what is known at that moment. It runs before the download,
        // after it, and twice within `writeExportFile`.
        const guard = () =>
          before.person === person && before.holds('window', 'person') && accountIncarnation(context) === incarnation
        if (!guard()) return 'failed'
        const request = (envelope: RequestEnvelope) => forwardRequest(context, envelope)
        const found = await downloadKeptArtifact(request, artifact, person, incarnation)
        if (!found || !guard()) return 'failed'
        const path = await ask(context, found.name)
        if (path === null) return 'cancelled'
        // The dialog may have stood open for long, so this is refreshed before the guard runs
        // again.
        await isPersonKnown(context)
        return attempt('save kept artifact', () => writeExportFile(path, found.bytes, guard))
      },
      'vl:save-file-copy': saveFileCopy,
      'vl:save-cloud-file': saveCloudFile,
      'vl:save-cloud-files': saveCloudFiles,
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
