/** Files that foreign pages give: they lie aside until they are whole, and then go where the host wants them. */
import { constants } from 'node:fs'
import { copyFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createSignal, type Signal } from '#core/signal.ts'
import type { WebDownload } from '#desktop/shell.ts'
import type { ForeignBrowser } from './browser.ts'

export type DownloadSignal = Signal<[download: WebDownload]>

/** `from`: who hears of a download that a frame began. */
export function followDownloads({ root, downloads }: ForeignBrowser, from: (frame: string) => DownloadSignal | null) {
  root.on('Browser.downloadWillBegin', ({ guid, frameId, url, suggestedFilename }) => {
    const progress = createSignal<[number, number | null]>()
    const ended = createSignal<['done' | 'failed']>()
    const part = join(downloads, guid)
    // The host may still be looking for a place when a small one is whole.
    let decide: (target: string | null) => void = () => {}
    const decided = new Promise<string | null>((done) => {
      decide = done
    })
    const cancel = () => {
      decide(null)
      root.tell('Browser.cancelDownload', { guid })
    }

    const off = root.on('Browser.downloadProgress', async ({ guid: id, state, receivedBytes, totalBytes }) => {
      if (id !== guid) return
      if (state === 'inProgress') return progress.tell(receivedBytes, totalBytes || null)
      off()
      const target = state === 'completed' ? await decided : null
      const kept = target !== null && (await keep(part, target))
      await rm(part, { force: true }).catch(() => {})
      ended.tell(kept ? 'done' : 'failed')
    })

    const hearer = from(frameId)
    if (!hearer?.listeners) return cancel()
    hearer.tell({
      url,
      name: suggestedFilename,
      saveTo: decide,
      cancel,
      onProgress: progress.on,
      onEnded: ended.on,
    })
  })
}

/** The folder may lie on another disk, and something else may have taken the name meanwhile. */
async function keep(part: string, target: string): Promise<boolean> {
  try {
    await copyFile(part, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    return true
  } catch {
    return false
  }
}
