/** For tests: the home page in a window whose Engine is set up and whose folder is trusted, unless a test says otherwise. */
import '#core/look/index.css'
import { onTestFinished } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { Composer } from '#renderer/composer/box/Composer.tsx'
import { HomeView } from '#renderer/composer/home/HomeView.tsx'
import { ok } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope, flushDraft } from '#renderer/foundation/kept/drafts.ts'
import { permissionDefaults } from '#renderer/foundation/permissions/defaults.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { createWorld, hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import type { AppState } from '#renderer/foundation/state/window/types.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/composer/modes/register.ts'
import '#renderer/foundation/permissions/register.ts'

/**
 * Everything is optional: a test names only what differs from a signed-up folder with an Engine
 * that answers.
 */
interface Options {
  /** Of the host's state. */
  state?: Partial<HostState>
  /**
   * Goes into the host's state, and into the scopes of the drafts that are reset when the test is
   * over.
   */
  person?: string
  recent?: string[]
  host?: Partial<HostApi>
  trusted?: boolean
  /** Asked first. */
  answer?: World['answer']
  /**
   * Runs after the answers are in place and before the window is drawn, so it may still change the
   * world or replace `world.answer`.
   */
  prepare?(world: World): void
}

type Fields = Record<string, unknown>

/**
 * Stands in for the window's centre: the home page until a conversation is active, then a composer
 * whose send only answers ok. It hands the window's store out on each render.
 */
function Centre({ onApp }: { onApp(app: AppState): void }) {
  const app = useApp()
  onApp(app)
  const id = app.activeId
  return (
    <main data-conversation={id ?? ''}>
      {id ? <Composer conversationId={id} placeholder="" send={() => ({ kind: 'ok' })} /> : <HomeView />}
    </main>
  )
}

export function showHome({ state, person, recent = [], host, trusted = true, answer, prepare }: Options = {}) {
  const world = createWorld()
  const settings: Record<string, string> = { permission_posture: 'ask', default_mode: 'agent' }
  const first = hostState({ scratchFolder: '/scratch', ...state }, person)
  // The host's state and the world must name the same folder from the start.
  world.folder = first.workspace
  // What a test answers wins. Where it answers undefined, `usual` is asked, which may itself have
  // nothing to say.
  world.answer = (line, request) => answer?.(line, request) ?? usual(line, request)
  prepare?.(world)

  function usual(line: string, { body }: RequestEnvelope) {
    const sent = body as Fields
    if (line === 'GET /v1/config') return ok({ model: 'tern' })
    if (line === 'GET /v1/workspace/status') return ok({ workspace_trusted: trusted, branch: 'main', git_repo: true })
    if (line === 'GET /v1/settings/schema') {
      // Read from `settings` at each request, so a value that was posted to /v1/config shows in
      // the next schema.
      const options = ['ask', 'accept-edits', 'auto-review', 'full-access'].map((value) => ({ value }))
      return ok({ settings: Object.entries(settings).map(([key, value]) => ({ key, value, editable: true, options })) })
    }
    if (line === 'POST /v1/config') {
      settings[String(sent.key)] = String(sent.value)
      return ok({ persisted: true, requires_reload: false })
    }
    if (line === 'POST /v1/workspace/trust') {
      // The parameter itself is overwritten, so the next workspace status tells of the decision.
      trusted = sent.trusted === true
      return ok({ workspace_trusted: trusted })
    }
    if (line.startsWith('DELETE /v1/threads/new-')) {
      // "DELETE /v1/threads/new-0" removes "new-0". Other ids don't come this far.
      world.remove(line.slice('DELETE /v1/threads/'.length))
      return ok()
    }
    const thread_id = /^POST \/v1\/threads\/([^/]+)\/turns$/.exec(line)?.[1]
    return thread_id ? ok({ turn: { id: 'turn', thread_id, status: 'in_progress' } }) : undefined
  }

  // The world changes before the window is told, so requests that the news sets off are answered
  // for the new folder. The rest of the state goes back to what the test began with.
  async function openFolder(workspace: string) {
    world.folder = workspace
    shown.tell({ ...first, workspace, homeFolder: workspace === '/scratch' })
    return true
  }

  let app: AppState
  const shown = showInWindow(<Centre onApp={(now) => (app = now)} />, {
    world,
    state: first,
    host: { recentFolders: async () => recent, openFolder, ...host },
  })

  // These stores live outside the window and would carry over into the next test. The draft is
  // flushed after its reset, not before. The keys are listed by hand: a draft under another one
  // isn't reset here.
  onTestFinished(async () => {
    permissionDefaults.setState(permissionDefaults.getInitialState())
    for (const key of ['new:folder:', 'new:folder:/work', 'new:folder:/other', 'new-0']) {
      const scope = draftScope(person ?? null, key)
      composerStore(scope).setState(composerStore(scope).getInitialState())
      await flushDraft(scope)
    }
  })

  return {
    ...shown,
    settings,
    // A function, since the store is only known once Centre has rendered.
    app: () => app,
    state: () => shown.element.querySelector<HTMLElement>('[data-empty]')?.dataset.emptyState,
    /** What the composer says of the last send. */
    problem: () => shown.element.querySelector('[data-composer-problem]')?.textContent,
    /** The bodies of the requests with that method and path. */
    sent: (line: string) =>
      world.fake.sent.filter(({ method, path }) => `${method} ${path}` === line).map(({ body }) => body as Fields),
  }
}

/** An answer that comes when the test says so. */
export function held<Value>() {
  // The promise runs its callback at once, so `release` is set before it is returned.
  let release!: (value: Value) => void
  const promise = new Promise<Value>((done) => {
    release = done
  })
  return { promise, release }
}
