/*
 * Shows notices through the browser's extension and brings back what becomes of them. Showing one
 * stores its handlers in a map under a fresh id and sends that id along; the extension says the
 * same id with a click or a closing, which finds the handlers again. The entry goes with the first
 * end, be it click, closing or failure, so no notice is told of two.
 */
import { createSignal } from '#core/signal.ts'
import type { Inside } from '#desktop/chromium/inside.ts'
import type { Notifications } from '#desktop/shell.ts'

/** The browser shows none without a picture; this one can't be seen. */
const nothing =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mNkYAAAAAYAAjCB0C8AAAAASUVORK5CYII='

export function createNotifications(inside: Inside, picture = nothing): Notifications {
  const open = new Map<string, { clicked(): void; closed(): void }>()
  let made = 0

  inside.atStart(async () => {
    await inside.extension(`() => {
      chrome.notifications.onClicked.addListener((id) => say('notice clicked', id))
      chrome.notifications.onClosed.addListener((id) => say('notice closed', id))
    }`)
  })
  inside.onExtension((event, id) => {
    const notice = open.get(id as string)
    if (event === 'notice clicked') notice?.clicked()
    else if (event === 'notice closed') notice?.closed()
  })

  const clear = (id: string) => {
    inside.extension('(id) => chrome.notifications.clear(id)', id).catch(() => {})
  }

  return {
    supported: true,
    show({ title, body, silent = false }) {
      const onClick = createSignal()
      const onClosed = createSignal()
      const onFailed = createSignal<[string]>()
      const id = `notice-${++made}`
      open.set(id, {
        // The browser leaves a clicked one where it is.
        clicked() {
          // Goes first: the closing that `clear` brings about then finds no entry, and a clicked
          // notice isn't told as closed too.
          open.delete(id)
          clear(id)
          onClick.tell()
        },
        closed() {
          open.delete(id)
          onClosed.tell()
        },
      })
      const shown = { type: 'basic', iconUrl: picture, title, message: body, silent }
      const showing = inside.extension(
        'async (id, shown) => void (await chrome.notifications.create(id, shown))',
        id,
        shown,
      )
      showing.catch((error: Error) => {
        if (open.delete(id)) onFailed.tell(error.message.split('\n')[0]!)
      })
      return {
        onClick: onClick.on,
        onClosed: onClosed.on,
        onFailed: onFailed.on,
        close() {
          // The entry stays until the browser says that the notice closed, so the host's own
          // closing reaches `onClosed` as well. After any end this does nothing.
          if (!open.has(id)) return
          // Not before it is there: it would come after all.
          void showing.then(
            () => clear(id),
            () => {},
          )
        },
      }
    },
    setBadge: () => inside.unsupported('number at the application’s icon'),
  }
}
