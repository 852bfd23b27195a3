/** What the person does on the page of pull requests, and what becomes of it. It lasts while the page is open. */
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { GhAnswer, PullRequestSummary } from '#core/records/pullRequests.ts'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { ToastManager } from '#renderer/kit/toast/toastManager.ts'
import { type PullRequestDetail, readPullRequestDetail } from '#renderer/review/pulls/details.ts'
import { cloneRepository, linkRepositoryFolder } from '#renderer/review/pulls/linkFolders.ts'
import {
  canOpenHere,
  isWebAddress,
  openPullRequest,
  type PullRequestTask,
  type PullsNote,
} from '#renderer/review/pulls/open.ts'
import { pullRequests } from '#renderer/review/pulls/load.ts'
import type { PullRequestRepository } from '#renderer/review/pulls/types.ts'
import type { WorkspaceNeeds } from '#renderer/sidebar/workspace/needs.ts'
import type { PullRow, Sieve } from './shown.ts'

export type DetailEntry = 'loading' | GhAnswer<PullRequestDetail>

export interface PullsPageState extends Sieve {
  /** Keys of rows. */
  selected: string | null
  expanded: ReadonlySet<string>
  /** The row whose worktree is being made ready. One at a time. */
  opening: string | null
  /** The root of the repository that is being cloned. One at a time. */
  cloning: string | null
  /** The id of the repository whose reviews are being set up. */
  reviewsOf: string | null
  note: PullsNote | null
  details: ReadonlyMap<string, DetailEntry>
}

export const unsifted = { query: '', check: 'all', account: 'all' } as const

/** Other commits are another matter: then the details are read anew. */
export const detailKey = ({ key, pull }: PullRow): string => `${key}:${pull.headSha ?? ''}`

export const canBegin = ({ repository, pull }: PullRow): boolean => canOpenHere(repository, pull) && pull.head !== null

export type PullsPage = ReturnType<typeof createPullsPage>

export function createPullsPage(needs: WorkspaceNeeds, toasts: Pick<ToastManager, 'add'>) {
  const { api, app, state: host, isAlive } = needs
  const store: StoreApi<PullsPageState> = createStore(() => ({
    ...{ ...unsifted, sort: 'updated', selected: null, expanded: new Set(), details: new Map() },
    ...{ opening: null, cloning: null, reviewsOf: null, note: null },
  }))
  const state = store.getState
  const person = () => host().account.person?.id ?? null
  /** Commands that are about no folder run in any conversation. */
  const anyThread = () => app().homeId ?? app().conversations.find(({ group }) => !group)?.id ?? null
  /** Answers to what was asked before a refresh count no more. */
  let epoch = 0
  let forced: ReadonlySet<string> = new Set()

  const openAddress = (url: string | null) => {
    if (isWebAddress(url)) void api.openExternal(url).catch(() => {})
  }

  function toggleDetails(key: string) {
    const expanded = new Set(state().expanded)
    if (!expanded.delete(key)) expanded.add(key)
    store.setState({ expanded })
  }

  /** Whoever has left the page hears it all the same. */
  function say(note: PullsNote | null) {
    store.setState({ note })
    if (note && !isAlive()) toasts.add({ title: note.text, data: { tone: 'error' } })
  }

  async function begin(row: PullRow, task: PullRequestTask | null) {
    if (!api.worktrees || !canBegin(row) || state().opening !== null) return
    store.setState({ opening: row.key, note: null })
    const note = await openPullRequest(needs, row.repository, row.pull, task)
    store.setState({ opening: null })
    say(note)
  }

  return {
    store,
    openAddress,
    toggleDetails,
    begin,
    select: (selected: string | null) => store.setState({ selected }),

    /** Where it can't be opened here, at the code host; and without an address there is still more to read. */
    open(row: PullRow) {
      if (canOpenHere(row.repository, row.pull)) void begin(row, null)
      else if (isWebAddress(row.pull.url)) openAddress(row.pull.url)
      else toggleDetails(row.key)
    },

    copyLink({ url, number }: PullRequestSummary) {
      if (!copyText(url ?? `#${number}`)) return
      toasts.add({ title: `${translate('action.copied')} · #${number}`, data: { tone: 'success' } })
    },

    readDetails(row: PullRow) {
      const key = detailKey(row)
      if (state().details.has(key)) return
      const own = epoch
      const tell = (entry: DetailEntry) => {
        if (own === epoch && isAlive()) store.setState({ details: new Map(state().details).set(key, entry) })
      }
      tell('loading')
      const how = { number: row.pull.number, force: forced.has(row.key), threadId: anyThread() }
      void readPullRequestDetail(api, row.repository, how, tell)
    },

    refresh() {
      epoch++
      forced = state().expanded
      store.setState({ details: new Map() })
      void pullRequests.reload()
    },

    async link() {
      // The person may have named the folder before, when nobody was allowed to look into it.
      if (await linkRepositoryFolder(api, person())) void pullRequests.reload()
    },

    async clone({ root, name, threadId }: PullRequestRepository) {
      if (state().cloning !== null || !name) return
      const target = await cloneRepository(api, person(), {
        ...{ name, threadId: threadId || anyThread() },
        onBegin: () => store.setState({ cloning: root, note: null }),
      })
      store.setState({ cloning: null })
      if (target === 'failed') return say({ text: translate('pulls.clone_failed', { repo: name }) })
      if (target === null) return
      toasts.add({ title: translate('pulls.cloned', { repo: name, folder: target }), data: { tone: 'success' } })
      void pullRequests.reload()
    },
  }
}
