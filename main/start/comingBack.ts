/**
 * The person turns to an application that runs already: by starting it again, or at the dock. They get the folder that
 * they named, what their link leads to, or else the window that they had, a new one when there is none. Whoever comes
 * while this run ends gets that from the next one.
 */
import { resolve } from 'node:path'
import type { Clock } from '#core/clock.ts'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import type { DeepLinks } from '#main/links/links.ts'
import { comeForward } from '#main/windows/forward.ts'
import { namesFolder } from './settings.ts'

export interface ComingBackNeeds {
  shell: Pick<Shell, 'app'>
  clock: Clock
  links: Pick<DeepLinks, 'initDeepLinks' | 'handleDeepLink' | 'takeDeepLinkArg' | 'showFolder'>
  quit: { isStopping(): boolean }
  /** The folder that the words of a start name. */
  folderToOpen(words: readonly string[]): string | null
  /** The window that a command without a window of its own is meant for. */
  menuTargetWindow(): ShellWindow | null
  /** Shows the first window, or opens one. */
  showAnyWindow(): Promise<void>
  logError(context: string, error: unknown): void
}

const lookAgainMs = 500
const mostLinks = 8
const isLink = (word: string) => word.startsWith('ridavuz://')

export function createComingBack(needs: ComingBackNeeds) {
  const { shell, clock, links, quit, folderToOpen, menuTargetWindow, showAnyWindow, logError } = needs
  const { app } = shell
  let hasWindows = false
  let missed = false
  let over = false
  /** The words of each start that came while this run was ending. */
  let waiting: string[][] = []

  const show = (how: () => Promise<void>) => {
    if (hasWindows) how().catch((error) => logError('show window', error))
    else missed = true
  }

  function comeBack(words: string[]) {
    if (over || quit.isStopping()) return wait(words)
    if (links.takeDeepLinkArg(words)) return
    show(async () => {
      const folder = folderToOpen(words)
      if (folder !== null) return links.showFolder(folder)
      const window = menuTargetWindow()
      await (window ? comeForward(window) : showAnyWindow())
    })
  }

  /** The next run takes it over, unless the person decides to stay in this one. */
  function wait(words: string[]) {
    waiting.push(words)
    if (over) passOn()
    else if (waiting.length === 1) clock.after(lookAgainMs, look)
  }

  function look() {
    if (over) return
    if (quit.isStopping()) return void clock.after(lookAgainMs, look)
    const starts = waiting
    waiting = []
    for (const words of starts) comeBack(words)
  }

  /** All links, and what else the last start was told that was told anything. */
  function passOn() {
    const followed = waiting.flatMap((words) => words.find(isLink) ?? []).slice(0, mostLinks)
    const others = waiting.map((words) => words.filter((word) => !isLink(word)))
    app.relaunch({ arguments: [...(others.findLast((words) => words.length > 0) ?? []), ...followed] })
  }

  return {
    /** What this start was for. A run that was ending may have passed on more than one link. */
    begin(ownWords: readonly string[]) {
      links.initDeepLinks(ownWords)
      for (const link of ownWords.filter(isLink).slice(1)) links.handleDeepLink(link)
    },
    listen() {
      app.onSecondInstance(({ arguments: words, folder }) =>
        comeBack(words.map((word) => (namesFolder(word) ? resolve(folder, word) : word))),
      )
      app.onActivate(() => show(showAnyWindow))
      // Until the browser has ended others may still come, and find this run holding the folder.
      app.onWillQuit(() => {
        over = true
        if (waiting.length > 0) passOn()
      })
    },
    /** From here on there are windows to show. */
    windowsRestored() {
      hasWindows = true
      if (missed) show(showAnyWindow)
    },
  }
}
