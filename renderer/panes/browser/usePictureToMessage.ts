/** What the person shows the agent of a page goes into the message that they are writing. */
import { useState } from 'react'
import type { MessageImage } from '#core/records/images.ts'
import { asAskedThen, personWaits } from '#renderer/foundation/page/personWaits.ts'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type BrowserHost, placeOf, type SideBrowser } from './sideBrowser.ts'
import { activeBrowserTab } from './tabs.ts'

/** The composer that has the person's attention; without one they are told so. */
export function useMessage() {
  const { toaster } = useToastManager()
  const missing = () => void toaster.error(translate('browser.no_active_chat'))
  const find = () => {
    const composer = activeComposer()
    if (!composer) missing()
    return composer
  }
  return {
    missing,
    find,
    // Looks for the composer anew, as it may have changed while the picture was made. Without one
    // there is a toast and the image is dropped.
    attach(image: MessageImage) {
      const composer = find()
      composer?.restore?.('', [image])
      composer?.focus()
    },
    fail: (text: 'browser.screenshot_failed' | 'browser.pick_failed') => void toaster.error(translate(text)),
  }
}

export type PictureToMessage = ReturnType<typeof usePictureToMessage>

export function usePictureToMessage(host: BrowserHost, browser: SideBrowser) {
  const message = useMessage()
  const [isBusy, setBusy] = useState(false)

  /** Null when it failed, or when the person is elsewhere by then. */
  async function take(): Promise<MessageImage | null> {
    // Asked before anything is captured: without a composer no picture is taken.
    const composer = message.find()
    if (!composer) return null
    const seen = () => placeOf(browser.store.getState())
    const before = seen()
    setBusy(true)
    // A rejected call becomes `ok: false`, so the busy state ends in either case and both kinds of
    // failure reach the same toast.
    const taken = await host
      .captureScreenshot(activeBrowserTab(browser.store.getState().tabs).id)
      .catch(() => ({ ok: false }) as const)
    setBusy(false)
    // Comes before the look at the result: whoever changed the composer or the place during the
    // wait gets neither the picture nor a toast about its failure.
    if (activeComposer() !== composer || seen() !== before) return null
    if (taken.ok) return { mime: taken.mime, dataBase64: taken.dataBase64 }
    message.fail('browser.screenshot_failed')
    return null
  }

  return {
    isBusy,
    take,
    attach: message.attach,
    async send() {
      // Has to be called before the wait for the picture; its result is handed on afterwards,
      // together with what is to be done.
      const stillWaits = personWaits()
      const image = await take()
      if (image) asAskedThen(stillWaits, () => message.attach(image))
    },
  }
}
