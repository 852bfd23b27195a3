/** Files that pages of the side browser give: named soundly, never over another one. */
import { lstat, mkdir } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import type { BrowserState } from '#core/records/browser.ts'
import type { WebDownload } from '#desktop/shell.ts'
import { cleanText } from './addresses.ts'

export type DownloadStatus = NonNullable<BrowserState['download']>

const longestName = 200
const deviceName = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i

export function sanitizeDownloadName(suggested: string): string {
  const name = (suggested.split(/[\\/]/).pop() ?? '')
    .replace(/[\0-\x1f\x7f-\x9f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '')
    .replace(/[<>:"/\\|?*]/g, '_')
    .replace(/^\.+/, '')
    .trim()
  if (!name || name === '.' || name === '..') return 'download'
  const safe = deviceName.test(name) ? `_${name}` : name
  if (safe.length <= longestName) return safe
  const extension = extname(safe)
  return extension.length < 32 ? safe.slice(0, longestName - extension.length) + extension : safe.slice(0, longestName)
}

const isFree = (folder: string, path: string) =>
  dirname(path) === folder
    ? lstat(path).then(
        () => false,
        (error: NodeJS.ErrnoException) => error.code === 'ENOENT',
      )
    : Promise.resolve(false)

/** Where files will lie that are still on their way. All windows save into the same folder. */
const saving = new Set<string>()

async function uniqueDownloadPath(folder: string, name: string, uuid: () => string) {
  const extension = extname(name)
  const stem = name.slice(0, name.length - extension.length)
  for (let k = 0; k <= 1000; k++) {
    const path = join(folder, k === 0 ? name : `${stem} (${k})${extension}`)
    if ((await isFree(folder, path)) && !saving.has(path)) return path
  }
  return join(folder, `${stem}-${uuid().slice(0, 8)}${extension}`)
}

/** What a page gives while nobody does anything in it. */
export interface Giving {
  untouched: number
  /** The site that may go on with it. */
  allowed: string | null
  /** No more, until they do something there again. */
  refused: boolean
  waiting: WebDownload[]
}

const mostWaiting = 100

/** One file comes by itself. From the second on, the person says whether more may come. */
export function admitDownload(
  giving: Giving,
  download: WebDownload,
  {
    site,
    keep,
    ask,
  }: { site: string; keep(download: WebDownload): void; ask(answer: (accept: boolean) => void): void },
) {
  const isFirst = giving.untouched++ === 0
  if (isFirst || giving.allowed === site) return keep(download)
  if (giving.refused || giving.waiting.length >= mostWaiting) return download.cancel()
  giving.waiting.push(download)
  if (giving.waiting.length > 1) return
  ask((accept) => {
    giving.refused = !accept
    if (accept) giving.allowed = site
    for (const one of giving.waiting.splice(0)) {
      if (accept) keep(one)
      else one.cancel()
    }
  })
}

export interface DownloadNeeds {
  folder(): Promise<string>
  uuid(): string
  remember(id: string, path: string): void
}

/** `refused`: not now. `tell` hears each step. */
export async function handleDownload(
  download: WebDownload,
  { folder, uuid, remember }: DownloadNeeds,
  refused: boolean,
  tell: (status: DownloadStatus) => void,
): Promise<void> {
  const id = uuid()
  const name = sanitizeDownloadName(download.name)
  const say = (state: DownloadStatus['state'], percent: number | null, shown = name) =>
    tell({ id, name: cleanText(shown, 255) || 'download', state, percent })
  if (refused) {
    download.cancel()
    return say('refused', null)
  }
  // It may end while its place is looked for.
  const ended = new Promise<'done' | 'failed'>((done) => void download.onEnded(done))
  let path: string
  try {
    const into = await folder()
    await mkdir(into, { recursive: true })
    path = await uniqueDownloadPath(into, name, uuid)
    saving.add(path)
  } catch {
    download.cancel()
    return say('failed', null)
  }
  const shown = path.slice(dirname(path).length + 1)
  download.saveTo(path)
  say('progress', 0, shown)
  let last: number | null = 0
  const off = download.onProgress((received, total) => {
    const percent = total ? Math.max(0, Math.min(100, Math.round((received / total) * 100))) : null
    if (percent === last) return
    last = percent
    say('progress', percent, shown)
  })
  const outcome = await ended
  off()
  saving.delete(path)
  if (outcome === 'done') remember(id, path)
  say(outcome, outcome === 'done' ? 100 : null, shown)
}
