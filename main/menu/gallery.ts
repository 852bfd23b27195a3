/** A window with every component of the pages in all its states, for who builds them. */
import type { MenuItem, Shell, ShellWindow } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface GalleryNeeds {
  shell: Pick<Shell, 'windows' | 'displays'>
  texts: Pick<HostTexts, 'hostTranslate'>
  /** An installed program has none. */
  packaged: boolean
  appEntryUrl: string
  logError(context: string, error: unknown): void
}

const size = { width: 1180, height: 860 }

export function createGallery({ shell, texts, packaged, appEntryUrl, logError }: GalleryNeeds) {
  let gallery: Promise<ShellWindow> | null = null

  function bounds() {
    const displays = shell.displays.all()
    const area = (displays.find(({ primary }) => primary) ?? displays[0])?.workArea ?? { x: 0, y: 0, ...size }
    const width = Math.min(size.width, area.width)
    const height = Math.min(size.height, area.height)
    const middle = (start: number, room: number) => start + Math.round(room / 2)
    return { x: middle(area.x, area.width - width), y: middle(area.y, area.height - height), width, height }
  }

  /** It isn't one of the main windows, so its page gets no answer from the host. */
  async function openGalleryWindow() {
    if (packaged) return
    if (gallery) return comeForward(await gallery)
    const forget = () => {
      gallery = null
    }
    const title = texts.hostTranslate('menu.gallery')
    gallery = shell.windows.open({
      url: `${appEntryUrl}#/gallery`,
      title,
      bounds: bounds(),
      minimumSize: { width: 640, height: 420 },
      background: '#030508',
      prepare(window) {
        window.onClosed(forget)
        // The document brings the application's name along.
        window.page.onLoaded(() => window.setTitle(title))
      },
    })
    gallery.catch(forget)
    await gallery
  }

  const galleryMenuItems = (): MenuItem[] => {
    const run = () => void openGalleryWindow().catch((error) => logError('gallery', error))
    return packaged ? [] : [{ label: texts.hostTranslate('menu.gallery'), run }]
  }

  return { openGalleryWindow, galleryMenuItems }
}
