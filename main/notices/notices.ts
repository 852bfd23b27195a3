/**
 * Notifications of the system. Pages say what has happened; here it is decided whether the person hears of it: not what
 * they don't want to know, not the same from every window, and not what they are looking at. Pages also say how much
 * waits for the person, which becomes the number at the application's icon. A notice goes when what it told of is settled.
 */
import { join } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import type { Clock } from '#core/clock.ts'
import type { DesktopNotice } from '#core/records/application.ts'
import { NotificationPrefs, type NotificationPrefsPatch } from '#core/records/preferences.ts'
import type { Off } from '#core/signal.ts'
import type { Notice, Shell } from '#desktop/shell.ts'
import type { VuzezBoard } from '#main/board/board.ts'
import { engineStoreId } from '#main/engine/records.ts'
import { createPrefFile } from '#main/prefs/prefFile.ts'
import type { Environment } from '#main/run/run.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { comeForward } from '#main/windows/forward.ts'

export interface NoticesNeeds {
  shell: Pick<Shell, 'notifications' | 'outside' | 'windows'>
  clock: Pick<Clock, 'elapsed'>
  userData: string
  system: NodeJS.Platform
  /** The host's own environment, which says where Engines keep their work. */
  environment: Environment
  windowContexts: WindowContexts
  board: Pick<VuzezBoard, 'personOf' | 'windowOfConversation'>
  logError(context: string, error: unknown): void
}

export type Notices = ReturnType<typeof createNotices>

const sameEventMs = 60_000
/** Clicks that are listened for; a notice may wait for a person who is away. */
const mostLive = 50

const choiceOf = { needs_you: 'needsYou', blocked: 'failed', ready: 'finished' } as const
const usual: NotificationPrefs = { needsYou: true, finished: true, failed: true, finishedSound: false }

const settingsPages: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.notifications',
  win32: 'ms-settings:notifications',
}

export function createNotices(needs: NoticesNeeds) {
  const { shell, clock, windowContexts, board, environment } = needs
  const prefs = createPrefFile(join(needs.userData, 'notification-prefs.json'), NotificationPrefs, usual)
  /** When each event was told. */
  const told = new Map<string, number>()
  /** The notices that a click still leads from, the oldest first, and what ends that. */
  const live = new Map<Notice, { event: string; end: Off }>()
  /** By page: the conversation that it shows, and how much waits there. */
  const viewed = new Map<number, string>()
  const badges = new Map<number, number>()

  /** The same for all windows that list the same conversations. */
  function scopeOf({ window, folder }: WindowContext) {
    const store = folder === null ? null : engineStoreId(folder, environment)
    return store ?? folder ?? `window:${window.page.id}`
  }

  const eventOf = (scope: string, key: string) => JSON.stringify([scope, key])

  /** The person looks at the very conversation. */
  function isNoticeSuppressed({ threadId }: DesktopNotice, scope: string) {
    const { focused } = shell.windows
    const context = focused && windowContexts.get(focused.page.id)
    if (!context || !focused.visible || focused.minimized || threadId === undefined) return false
    return viewed.get(focused.page.id) === threadId && scopeOf(context) === scope
  }

  /** Whether this is news. */
  function admitNotice(notice: DesktopNotice, scope: string) {
    if (!shell.notifications.supported || isNoticeSuppressed(notice, scope)) return false
    for (const [event, at] of told) if (clock.elapsed() - at >= sameEventMs) told.delete(event)
    const event = eventOf(scope, notice.key)
    if (told.has(event)) return false
    told.set(event, clock.elapsed())
    return true
  }

  /** A window that is slower than the others may still tell of it: that is no news any more. */
  function withdrawDesktopNotice(from: WindowContext, key: string) {
    const event = eventOf(scopeOf(from), key)
    told.set(event, clock.elapsed())
    for (const [notice, { event: own, end }] of live) {
      if (own !== event) continue
      end()
      notice.close()
    }
  }

  function showDesktopNotice(from: WindowContext, notice: DesktopNotice): boolean {
    const choices = prefs.read()
    const scope = scopeOf(from)
    if (!choices[choiceOf[notice.kind]] || !admitNotice(notice, scope)) return false
    const { title, body, kind, sound = kind !== 'ready' || choices.finishedSound } = notice
    const person = board.personOf(from)
    const shown = shell.notifications.show({ title, body, silent: !sound })
    follow(shown, eventOf(scope, notice.key), () => {
      const to = (notice.threadId && board.windowOfConversation(notice.threadId, from)) || from
      const isOther = scopeOf(to) !== scope || (person !== null && board.personOf(to) !== person)
      if (to.window.closed || isOther) return
      to.window.page.push('vl:notification-open', notice.place)
      comeForward(to.window).catch((error) => needs.logError('notification', error))
    })
    return true
  }

  function follow(notice: Notice, event: string, click: () => void) {
    if (live.size >= mostLive) live.values().next().value?.end()
    const end = () => {
      for (const off of offs) off()
      live.delete(notice)
    }
    const offs = [
      notice.onClick(() => {
        end()
        click()
      }),
      notice.onClosed(end),
      notice.onFailed(end),
    ]
    live.set(notice, { event, end })
  }

  /** Windows that list the same conversations count the same things. */
  function applyBadgeTotal() {
    const most = new Map<string, number>()
    for (const [page, count] of badges) {
      const context = windowContexts.get(page)
      if (context) most.set(scopeOf(context), Math.max(count, most.get(scopeOf(context)) ?? 0))
    }
    shell.notifications.setBadge([...most.values()].reduce((sum, count) => sum + count, 0))
  }

  function setWindowBadge({ window }: WindowContext, count: number) {
    if (count > 0) badges.set(window.page.id, count)
    else badges.delete(window.page.id)
    applyBadgeTotal()
  }

  function setViewedThread({ window }: WindowContext, thread: string | null) {
    if (thread === null) viewed.delete(window.page.id)
    else viewed.set(window.page.id, thread)
  }

  const writeNotificationPrefs = (patch: NotificationPrefsPatch) => prefs.write({ ...prefs.read(), ...patch })

  /** Where the system lets the person choose what may notify them. */
  async function openSystemNotificationSettings() {
    const page = settingsPages[needs.system]
    return page !== undefined && shell.outside.openUrl(page)
  }

  return {
    initNotifications() {
      shell.windows.onOpened(({ page, onClosed }) => {
        onClosed(() => {
          viewed.delete(page.id)
          if (badges.delete(page.id)) applyBadgeTotal()
        })
      })
    },
    showDesktopNotice,
    withdrawDesktopNotice,
    setViewedThread,
    setWindowBadge,
    readNotificationPrefs: prefs.read,
    writeNotificationPrefs,
    openSystemNotificationSettings,
    handlers: {
      'vl:notify': showDesktopNotice,
      'vl:notify-over': withdrawDesktopNotice,
      'vl:notify-focus': setViewedThread,
      'vl:notify-badge': setWindowBadge,
      'vl:notification-prefs-get': prefs.read,
      'vl:notification-prefs-set': (_, patch) => writeNotificationPrefs(patch),
      'vl:notification-system-settings': openSystemNotificationSettings,
    } satisfies Partial<Handlers<WindowContext>>,
  }
}
