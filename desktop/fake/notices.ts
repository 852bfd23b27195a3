/*
 * Keeps notifications, a badge and global shortcuts in memory, where a test can look at them and
 * play the person or the system. Each factory returns the host's side beside the state it works
 * on. Whether something is unsupported is asked at the time of use, not once at the start.
 */
import { createSignal } from '#core/signal.ts'
import type { GlobalShortcuts, Notifications, Unsupported } from '#desktop/shell.ts'
import { soon } from './clock.ts'

/** A notification as the person sees it. */
export interface ShownNotice {
  readonly title: string
  readonly body: string
  readonly silent: boolean
  /** Still on the screen. */
  readonly open: boolean
  click(): Promise<void>
  close(): Promise<void>
  /** The system couldn't show it. */
  fail(reason: string): Promise<void>
}

export function createFakeNotices(unsupported: (what: 'notifications' | 'badge') => Unsupported | null) {
  const shown: ShownNotice[] = []
  let badge = 0
  const host: Notifications = {
    get supported() {
      return unsupported('notifications') === null
    },
    show({ title, body, silent = false }) {
      const onClick = createSignal()
      const onClosed = createSignal()
      const onFailed = createSignal<[string]>()
      let open = true
      // Click, close and failure all end here, and the first to get past the wait wins: a click
      // followed by a close tells onClick alone. The wait also gives the caller time to listen to
      // the signals that show returns.
      const end = async (tell: () => void) => {
        await soon()
        if (!open) return
        open = false
        tell()
      }
      const close = () => end(onClosed.tell)
      if (unsupported('notifications')) void end(() => onFailed.tell('unsupported'))
      else {
        shown.push({
          title,
          body,
          silent,
          get open() {
            return open
          },
          click: () => end(onClick.tell),
          close,
          fail: (reason) => end(() => onFailed.tell(reason)),
        })
      }
      return { onClick: onClick.on, onClosed: onClosed.on, onFailed: onFailed.on, close: () => void close() }
    },
    setBadge(count) {
      const lacking = unsupported('badge')
      if (lacking) return lacking
      badge = count
    },
  }
  return { host, shown, badge: () => badge }
}

/**
 * 'Ctrl+Shift+K' passes; 'Ctrl+' doesn't, as a key must follow the last plus.
 */
const accelerator =
  /^((Cmd|Command|Ctrl|Control|CmdOrCtrl|CommandOrControl|Alt|Option|AltGr|Shift|Super|Meta)\+)*([^\s+]+|Plus)$/i

export function createFakeShortcuts(unsupported: (what: 'shortcuts') => Unsupported | null) {
  const registered = new Map<string, () => void>()
  const taken = new Set<string>()
  let kept = 0
  const host: GlobalShortcuts = {
    async register(keys, run) {
      const lacking = unsupported('shortcuts')
      if (lacking) return lacking
      if (!accelerator.test(keys)) return 'invalid'
      if (taken.has(keys) || registered.has(keys)) return 'taken'
      registered.set(keys, run)
      return 'registered'
    },
    unregister: (keys) => void registered.delete(keys),
    unregisterAll: () => registered.clear(),
    keepTyped() {
      kept++
      // Two holders make kept 2; one that lets go twice still takes away just 1, so the other's
      // hold stays.
      let isOver = false
      return () => {
        if (!isOver) kept--
        isOver = true
      }
    },
  }
  return { host, registered, taken, keepsTyped: () => kept > 0 }
}
