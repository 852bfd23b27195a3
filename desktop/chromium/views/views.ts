/**
 * Pages of others, each partition of them in a browser of its own.
 *
 *   browser.ts   its process              sights.ts    what application pages see of them, and pass on
 *   page.ts      one page                 screencast.ts, input.ts, drag.ts, awake.ts, downloads.ts   its pictures, its keys …
 *                                        tools.ts     the browser's tools for it
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Opener } from '#desktop/chromium/windows/opener.ts'
import type { AppLife, Clipboard, WebRules, WebViews } from '#desktop/shell.ts'
import { type ForeignBrowser, type ForeignBrowserNeeds, startForeignBrowser } from './browser.ts'
import { followDownloads } from './downloads.ts'
import { createForeignPage, type ForeignPage } from './page.ts'
import { createSights, type Sights } from './sights.ts'

export interface ViewsNeeds extends ForeignBrowserNeeds {
  dataFolder: string
  clipboard: Clipboard
  app: Pick<AppLife, 'dark' | 'onDarkChange'>
  /** Of the application's own browser, for windows beside its own. */
  opener(): Opener
}

interface Running {
  browser: ForeignBrowser
  pages: Map<string, ForeignPage>
  /** Pages that are asked for and not there yet. */
  coming: number
  /** The one in which the person has done something last. */
  touched: ForeignPage | null
}

export function createViews(needs: ViewsNeeds) {
  const folder = join(needs.dataFolder, 'Partitions')
  const running = new Map<string, Promise<Running>>()
  const ending = new Map<string, Promise<void>>()
  const byView = new WeakMap<object, ForeignPage>()
  const sights: Sights = createSights()

  function run(partition: string): Promise<Running> {
    const known = running.get(partition)
    if (known) return known
    const starting = start(partition)
    running.set(partition, starting)
    starting.catch(() => running.delete(partition))
    return starting
  }

  async function start(partition: string): Promise<Running> {
    // Two browsers can't hold one folder.
    await ending.get(partition)
    const browser = await startForeignBrowser(needs, join(folder, partition))
    const held: Running = { browser, pages: new Map(), coming: 0, touched: null }
    const awake = new Map<number, number>()
    const { root } = browser

    browser.onPage((session) => {
      const { targetId, openerId } = session.target!
      const known = held.pages.get(targetId)
      if (known) return known.attachTools(session)
      // Of a link that is pressed with Ctrl or Shift the browser doesn't say whose it is.
      const opener = held.pages.get(openerId ?? '') ?? (held.coming === 0 ? held.touched : null)
      if (opener?.opensOutside) {
        opener.opensOutside = false
        root.tell('Target.closeTarget', { targetId })
        return session.tell('Runtime.runIfWaitingForDebugger')
      }
      const page = createForeignPage({
        root,
        session,
        partition,
        sharpness: browser.sharpness,
        awake,
        clock: needs.clock,
        clipboard: needs.clipboard,
        app: needs.app,
        opener: needs.opener,
        size: opener?.size() ?? usualSize,
        rules: opener?.rules ?? noRules,
        touched: () => void (held.touched = page),
      })
      held.pages.set(targetId, page)
      byView.set(page.view, page)
      session.onEnded(() => {
        held.pages.delete(targetId)
        if (held.touched === page) held.touched = null
        endIfEmpty(partition, held)
      })
      session.tell('Runtime.runIfWaitingForDebugger')
      if (opener && !opener.rules.opened(page.view, opener.view)) page.view.close()
    })
    root.on('Fetch.requestPaused', async ({ requestId, request, frameId }) => {
      const page = pageOf(held, frameId)
      const main = page?.frames.main.id === frameId
      const resends = main && request.method === 'POST' && page.repeats
      const may = !page || (await page.rules.mayLoad(page.view, { url: request.url, main, resends }))
      if (may) root.tell('Fetch.continueRequest', { requestId })
      // A document that is "aborted" leaves the old one where it is.
      else root.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    })
    followDownloads(browser, (frame) => pageOf(held, frame)?.downloads ?? null)
    const started = running.get(partition)
    browser.onEnded(() => {
      if (running.get(partition) === started) running.delete(partition)
    })
    return held
  }

  function endIfEmpty(partition: string, held: Running) {
    if (held.pages.size > 0 || held.coming > 0 || held.browser.ended) return
    running.delete(partition)
    const end = held.browser.end().finally(() => ending.delete(partition))
    ending.set(partition, end)
  }

  const host: WebViews = {
    async open({ partition, size, rules }) {
      try {
        const held = await run(partition)
        held.coming++
        try {
          const { root } = held.browser
          const { targetId } = await root.send('Target.createTarget', { url: 'about:blank', newWindow: true })
          // It was attached before the browser answered.
          const page = held.pages.get(targetId)!
          page.rules = rules
          page.view.resize(size)
          await page.ready
          return page.view
        } finally {
          held.coming--
          endIfEmpty(partition, held)
        }
      } catch (error) {
        needs.log(`desktop: no foreign page: ${error instanceof Error ? error.message : error}`)
        return 'unsupported'
      }
    },
    show(window, view) {
      sights.show(window.page, (view && byView.get(view)) ?? null)
    },
    partitions: () => readdir(folder).catch(() => []),
    async clear(partition) {
      const held = await running.get(partition)?.catch(() => null)
      const page = held?.pages.values().next().value
      if (page) return page.clearStorage()
      await ending.get(partition)
      await rm(join(folder, partition), { recursive: true, force: true })
    },
  }

  return {
    host,
    sights,
    /** With the application end all of them. */
    async end() {
      const all = await Promise.allSettled(running.values())
      await Promise.allSettled([
        ...ending.values(),
        ...all.map((one) => (one.status === 'fulfilled' ? one.value.browser.end() : null)),
      ])
    },
  }
}

/** Until the first look at it. */
const usualSize = { width: 1280, height: 800 }

const noRules: WebRules = { mayLoad: () => true, opened: () => true }

const pageOf = ({ pages }: Running, frame: string) =>
  pages.get(frame) ?? [...pages.values()].find(({ frames }) => frames.find(frame)) ?? null
