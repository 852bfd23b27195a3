/**
 * `ridavuz:` links. They come with a start of the application or by the system's own ways, wait until there are windows,
 * and lead to a page, a template to look at, or, after a question, a folder.
 */
import { resolve } from 'node:path'
import type { Page, Shell, ShellWindow } from '#desktop/shell.ts'
import type { HostTexts } from '#main/texts/texts.ts'
import { liveContexts, type WindowContexts } from '#main/windows/context.ts'
import { comeForward } from '#main/windows/forward.ts'
import type { FolderHistory } from '#main/windows/folders.ts'
import { type DeepLink, parseDeepLink } from './parse.ts'

export interface DeepLinksNeeds {
  shell: Pick<Shell, 'app' | 'windows' | 'dialogs'>
  windowContexts: WindowContexts
  texts: Pick<HostTexts, 'hostTranslate'>
  history: Pick<FolderHistory, 'canonicalFolder' | 'recordRecentFolder'>
  windows: { createAppWindow(folder?: string | null): Promise<ShellWindow> }
  /** Links of this scheme are meant for this program, not for a checkout or a build for tests. */
  ownsScheme: boolean
  logError(context: string, error: unknown): void
}

export type DeepLinks = ReturnType<typeof createDeepLinks>

const mostWaiting = 8
const isLink = (text: string) => text.startsWith('ridavuz://')

export function createDeepLinks(needs: DeepLinksNeeds) {
  const { shell, windowContexts, texts, history, windows, logError } = needs
  const waiting: string[] = []
  let ready = false

  /** Follows a link, or keeps it until there are windows. */
  function handleDeepLink(text: string) {
    if (!ready) {
      if (waiting.length < mostWaiting) waiting.push(text)
      return
    }
    const link = parseDeepLink(text)
    if (link) openDeepLink(link).catch((error) => logError('deep link', error))
  }

  /** Takes the link out of the words of a start; answers whether there was one. */
  function takeDeepLinkArg(words: readonly string[]) {
    const link = words.find(isLink)
    if (link !== undefined) handleDeepLink(link)
    return link !== undefined
  }

  /** From the first moment on, so that no link is lost. */
  function initDeepLinks(ownWords: readonly string[]) {
    shell.app.onOpenUrl(handleDeepLink)
    takeDeepLinkArg(ownWords)
  }

  /** There are windows now. */
  function flushDeepLinks() {
    if (needs.ownsScheme) void shell.app.registerLinks()
    ready = true
    for (const text of waiting.splice(0)) handleDeepLink(text)
  }

  /** The window that a link opens in, when it needs none of its own. */
  function deepLinkWindow(): ShellWindow | null {
    const open = liveContexts(windowContexts).map(({ window }) => window)
    return open.find((window) => window.focused) ?? open[0] ?? null
  }

  async function openDeepLink(link: DeepLink) {
    if (link.kind === 'open') return openFolder(link.path)
    const window = deepLinkWindow() ?? (await windows.createAppWindow())
    await comeForward(window)
    if (link.kind === 'route') {
      whenPageLoaded(window, (page) => page.call('(hash) => { location.hash = hash }', [link.hash]))
    } else if (link.kind === 'vuzez_template') {
      whenPageLoaded(window, (page) => page.call(showTemplate, [link.hash, link.token]))
    }
  }

  /** Nothing is looked up on the disk before the person has agreed: the path may lead to another computer. */
  async function openFolder(path: string) {
    const there = windowOn(resolve(path))
    if (there) return comeForward(there)
    if (!(await confirmOpenFolder(path))) return
    const folder = history.canonicalFolder(path)
    if (folder !== null) await showFolder(folder)
  }

  const windowOn = (folder: string) => liveContexts(windowContexts).find((one) => one.folder === folder)?.window

  /** Asks nothing: the person has named the folder, or agreed to it. */
  async function showFolder(folder: string) {
    const open = windowOn(folder)
    if (open) return comeForward(open)
    history.recordRecentFolder(folder)
    await comeForward(await windows.createAppWindow(folder))
  }

  async function confirmOpenFolder(path: string) {
    const answer = await shell.dialogs.message(deepLinkWindow(), {
      kind: 'question',
      title: 'Ridavuz',
      message: texts.hostTranslate('deep_link.open_title'),
      detail: `${plain(path)}\n\n${texts.hostTranslate('deep_link.open_detail')}`,
      buttons: [texts.hostTranslate('deep_link.open'), texts.hostTranslate('action.cancel')],
      default: 1,
      cancel: 1,
    })
    return answer === 0
  }

  /** Acts on a page now, or as soon as its document is there. */
  function whenPageLoaded({ page }: ShellWindow, act: (page: Page) => unknown) {
    // What fails inside the page is the page's own matter.
    const run = () => void Promise.resolve(act(page)).catch(() => {})
    if (!page.loading) return run()
    const off = page.onLoaded(() => {
      off()
      run()
    })
  }

  return {
    initDeepLinks,
    handleDeepLink,
    takeDeepLinkArg,
    flushDeepLinks,
    openDeepLink,
    showFolder,
    deepLinkWindow,
    confirmOpenFolder,
    whenPageLoaded,
  }
}

/** The page of the Vuzez's own place takes the token from here, whether it is open already or opens now. */
const showTemplate = `(hash, token) => {
  globalThis.__pendingVuzezTemplate = token
  location.hash = hash
  dispatchEvent(new CustomEvent('ridavuz:vuzez-template', { detail: token }))
}`

/** Signs that can't be seen, or that turn the text around them, would show another path than the one that opens. */
const plain = (path: string) =>
  path.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (sign) => `\\u{${sign.codePointAt(0)!.toString(16)}}`)
