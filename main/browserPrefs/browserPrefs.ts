/** What the person has decided about the browser beside a conversation, and how far the agent may go in it. */
import { lstat, realpath, stat } from 'node:fs/promises'
import { join, sep } from 'node:path'
import type { Handlers } from '#core/channels/types.ts'
import { type AgentRules, BrowserPrefs } from '#core/records/browser.ts'
import { compileUrlPattern, matchUrlPattern, plainPath, readWebAddress, type UrlPattern } from '#core/sites/patterns.ts'
import type { Shell } from '#desktop/shell.ts'
import { createPrefFile } from '#main/prefs/prefFile.ts'
import { liveContexts, type WindowContext, type WindowContexts } from '#main/windows/context.ts'

export interface BrowserPrefsNeeds {
  shell: Pick<Shell, 'dialogs' | 'outside' | 'views'>
  userData: string
  windowContexts: WindowContexts
}

export interface UrlVerdict {
  allowed: boolean
  /** The pattern that said so. */
  rule: string | null
}

/** Storages of the side browser begin with this. */
export const partitionPrefix = 'pqozyyr-htpqdmz-e0-'

const usual: BrowserPrefs = { openLinksIn: 'external', downloadDir: null, agentRules: { allow: [], deny: [] } }
const mostRemembered = 200

export type BrowserPrefsService = ReturnType<typeof createBrowserPrefs>

export function createBrowserPrefs({ shell, userData, windowContexts }: BrowserPrefsNeeds) {
  const file = createPrefFile(join(userData, 'browser-prefs.json'), BrowserPrefs, usual)
  const remembered = new Map<string, string>()
  const hooks = new Set<() => Promise<void> | void>()
  let rules: Record<keyof AgentRules, UrlPattern[]> | null = null

  /** A pattern in the file that is none says nothing. */
  function read(): BrowserPrefs {
    const prefs = file.read()
    rules ??= compile(prefs.agentRules)
    return {
      ...prefs,
      agentRules: { allow: rules.allow.map(({ raw }) => raw), deny: rules.deny.map(({ raw }) => raw) },
    }
  }

  const downloadFolder = async () => read().downloadDir ?? (await shell.outside.downloads())

  const forPages = async (): Promise<BrowserPrefs> => ({
    ...read(),
    downloadDir: await downloadFolder().catch(() => null),
  })

  async function write(change: Partial<BrowserPrefs>) {
    const next = file.write({ ...read(), ...change })
    rules = compile(next.agentRules)
    const seen = await forPages()
    for (const { window } of liveContexts(windowContexts)) window.page.push('vl:browser-prefs-changed', seen)
    return seen
  }

  async function chooseDownloads({ window }: WindowContext) {
    const start = await downloadFolder().catch(() => undefined)
    const chosen = await shell.dialogs.chooseFolder(window, { create: true, ...(start ? { start } : {}) })
    const real = chosen && !window.closed ? await realpath(chosen).catch(() => null) : null
    const found = real ? await stat(real).catch(() => null) : null
    return real && found?.isDirectory() ? write({ downloadDir: real }) : forPages()
  }

  async function clearBrowsingData() {
    for (const partition of await shell.views.partitions()) {
      if (partition.startsWith(partitionPrefix)) await shell.views.clear(partition)
    }
    for (const hook of hooks) await hook()
    return { cleared: true as const }
  }

  async function revealDownload(id: string): Promise<boolean> {
    const path = remembered.get(id)
    if (!path) return false
    try {
      if (!(await lstat(path)).isFile()) return false
      const [real, folder] = await Promise.all([realpath(path), downloadFolder().then((folder) => realpath(folder))])
      return real.startsWith(folder.endsWith(sep) ? folder : folder + sep) && (await shell.outside.showFile(real))
    } catch {
      return false
    }
  }

  /** Whether the agent may be at this address. */
  function checkAgentUrl(address: string): UrlVerdict {
    read()
    const url = readWebAddress(address)
    if (!url || !rules) return { allowed: false, rule: null }
    const forms = [url, { ...url, path: plainPath(url.path) }]
    const find = (list: UrlPattern[]) => list.find((pattern) => forms.some((form) => matchUrlPattern(pattern, form)))
    const denied = find(rules.deny)
    if (denied) return { allowed: false, rule: denied.raw }
    const allowed = find(rules.allow)
    return { allowed: !!allowed || rules.allow.length === 0, rule: allowed?.raw ?? null }
  }

  return {
    checkAgentUrl,
    downloadFolder,
    rememberDownload(id: string, path: string) {
      const [oldest] = remembered.keys()
      if (remembered.size >= mostRemembered && oldest !== undefined) remembered.delete(oldest)
      remembered.set(id, path)
    },
    onBrowserDataCleared(hook: () => Promise<void> | void) {
      hooks.add(hook)
      return () => void hooks.delete(hook)
    },
    handlers: {
      'vl:browser-prefs-get': forPages,
      'vl:browser-prefs-set': (_, { openLinksIn, agentRules }) =>
        write({ ...(openLinksIn ? { openLinksIn } : {}), ...(agentRules ? { agentRules: checked(agentRules) } : {}) }),
      'vl:browser-choose-downloads': chooseDownloads,
      'vl:browser-data-clear': clearBrowsingData,
      'vl:browser-download-reveal': (_, id) => revealDownload(id),
    } satisfies Partial<Handlers<WindowContext>>,
  }
}

const compile = ({ allow, deny }: AgentRules) => {
  const known = (texts: string[]) => texts.map(compileUrlPattern).filter((pattern) => pattern !== null)
  return { allow: known(allow), deny: known(deny) }
}

function checked({ allow, deny }: AgentRules): AgentRules {
  for (const text of [...allow, ...deny]) if (!compileUrlPattern(text)) throw new Error(`Invalid URL pattern: ${text}`)
  return { allow: allow.map((text) => text.trim()), deny: deny.map((text) => text.trim()) }
}
