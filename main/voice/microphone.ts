/**
 * Lends the microphone to one page of a main window, for one recording. It has to begin within seconds of a press there,
 * and the loan ends with the page that has it.
 */
import type { Clock } from '#core/clock.ts'
import { createSignal } from '#core/signal.ts'
import type { Page, Shell, ShellWindow } from '#desktop/shell.ts'
import type { WindowContext } from '#main/windows/context.ts'

export interface MicrophoneNeeds {
  shell: Pick<Shell, 'permissions'>
  clock: Clock
  isAppUrl(url: string): boolean
}

export type Microphone = ReturnType<typeof createMicrophone>

const beginMs = 5000

export function createMicrophone({ shell, clock, isAppUrl }: MicrophoneNeeds) {
  const grants = new Map<Page, { until: number; live: boolean }>()
  const watched = new WeakSet<Page>()
  const returned = createSignal<[page: Page]>()

  const mayHave = (window: ShellWindow) => !window.closed && window.focused && isAppUrl(window.page.url)

  async function grant(window: ShellWindow): Promise<boolean> {
    const { page } = window
    if (!mayHave(window) || !(await page.hasGesture().catch(() => false)) || !mayHave(window)) return false
    if (!watched.has(page)) watch(page)
    // Who still records under an earlier grant has given that back by asking anew.
    revoke(page)
    grants.set(page, { until: clock.elapsed() + beginMs, live: false })
    return true
  }

  function watch(page: Page) {
    watched.add(page)
    const drop = () => revoke(page)
    page.onClosed(drop)
    page.onCrashed(drop)
    page.onNavigationStart(({ main, sameDocument }) => main && !sameDocument && drop())
  }

  function revoke(page: Page) {
    const had = grants.get(page)
    if (!had) return
    grants.delete(page)
    if (!had.live) return
    returned.tell(page)
    if (![...grants.values()].some(({ live }) => live)) shell.permissions.endRecording().catch(() => {})
  }

  shell.permissions.judgeRecording((page, { audio, video }) => {
    const held = grants.get(page)
    const may = held && !held.live && clock.elapsed() <= held.until && audio && !video && isAppUrl(page.url)
    if (may) held.live = true
    return may === true
  })

  return {
    isLive: (page: Page) => grants.get(page)?.live === true,
    /** A page that was recording has lost the microphone, or has given it back. */
    onReturned: returned.on,
    handlers: {
      'vl:voice-start': ({ window }: WindowContext) => grant(window),
      'vl:voice-stop': ({ window }: WindowContext) => revoke(window.page),
    },
  }
}
