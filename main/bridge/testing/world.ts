/** Pages, Engines and a platform around the real bridge, for tests: nothing leaves the process, and time stands still. */
import { randomUUID } from 'node:crypto'
import type { Handlers } from '#core/channels/types.ts'
import type { ComputerUseState } from '#core/records/computerUse.ts'
import type { HostState, UpdateState } from '#core/records/hostState.ts'
import { createSignal } from '#core/signal.ts'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import type { Page } from '#desktop/shell.ts'
import type { EngineSupervisor } from '#main/engine/engine.ts'
import type { Fetch } from '#main/engine/handshake.ts'
import { HOST_CATALOG } from '#main/texts/english.ts'
import type { WindowContext, WindowContexts } from '#main/windows/context.ts'
import { createPageBridge } from '#main/bridge/bridge.ts'

/** A request that left the host. */
export interface Sent {
  to: 'engine' | 'platform'
  method: string
  url: string
  headers: Record<string, string>
  body: unknown
  signal: AbortSignal
}

export type World = ReturnType<typeof createWorld>

export const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status })

/** A body that a test writes piece by piece. */
export function openBody() {
  let end: ReadableStreamDefaultController<Uint8Array>
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      end = controller
    },
  })
  const bytes = (text: string | Uint8Array) => (typeof text === 'string' ? new TextEncoder().encode(text) : text)
  return {
    answer: new Response(body),
    write: (text: string | Uint8Array) => end.enqueue(bytes(text)),
    close: () => end.close(),
    fail: () => end.error(new Error('connection lost')),
  }
}

export function createWorld({ fetch }: { fetch?: Fetch } = {}) {
  const shell = createFakeShell()
  const windowContexts: WindowContexts = new Map()
  const sent: Sent[] = []
  const logged: string[] = []
  let ports = 7000
  const accountChange = createSignal<[EngineSupervisor | null, boolean]>()

  const world = {
    shell,
    windowContexts,
    sent,
    logged,
    /** What Engines and platform answer. */
    answers: (_: Sent): object | Promise<object> => json({}),
    /** Who is signed in, as the Engine says; undefined while it can't say. */
    person: 'person-1' as string | null | undefined,
    /** What was read of the account still counts. Otherwise it must be read again before anybody can tell. */
    fresh: true,
    incarnation: randomUUID() as string,
    token: 'token-1' as string | null | Promise<string>,
    /** What a refused token is exchanged for. */
    renewed: null as string | null,
    accountEngine: createEngine('account'),
    update: 'idle' as UpdateState['phase'],
    computerUse: { ...computerUseOff },
    /** What other services were asked to do, in order. */
    asked: [] as unknown[][],
    signInResult: 'signed-in' as 'signed-in' | 'failed' | 'unavailable',
    accountChange: accountChange.tell,
    openWindow,
    pageOf: (context: WindowContext) => shell.pageOf(context.window),
    createEngine,
  }
  const note =
    <Answer>(name: string, answer: () => Answer) =>
    (...given: unknown[]) => {
      world.asked.push([name, ...given])
      return answer()
    }

  const record =
    (to: Sent['to']): Fetch =>
    async (url, { method = 'GET', headers, body, signal } = {}) => {
      const request: Sent = {
        to,
        method,
        url: `${url}`,
        headers: headers as Record<string, string>,
        body: typeof body === 'string' ? JSON.parse(body) : undefined,
        signal: signal!,
      }
      sent.push(request)
      const ended = new Promise<never>((_, failed) => {
        signal?.addEventListener('abort', () => failed(new Error('aborted')))
      })
      ended.catch(() => {})
      return Promise.race([world.answers(request) as Response, ended])
    }

  const readAccount = () => {
    world.fresh = world.person !== undefined
    return world.fresh
  }
  const personNow = () => (world.fresh && world.person) || null

  const hostStateFor = (window: WindowContext): HostState => ({
    replay: false,
    engine: window.engine?.view ?? { state: 'stopped', source: null, commit: null, version: null, message: null },
    account: {
      signedIn: Boolean(world.person),
      person: world.person ? { id: world.person, name: 'Ada', initials: 'A' } : null,
      incarnation: world.person ? world.incarnation : null,
    },
    workspace: window.folder,
    updatedEngine: false,
  })

  const bridge = createPageBridge({
    shell,
    clock: shell.clock,
    fetch: fetch ?? record('engine'),
    uuid: randomUUID,
    windowContexts,
    isAppUrl: (url) => url.startsWith('app://ridavuz/'),
    texts: {
      hostTranslate: (key, values = {}) =>
        HOST_CATALOG[key].replace(/\{(\w+)\}/g, (hole, name: string) => `${values[name] ?? hole}`),
    },
    engines: {
      accountEngineFor: () => (world.person === undefined ? null : world.accountEngine),
      ensureAccountEngine: async () => world.accountEngine,
    },
    account: {
      accountIdOf: (engine) => (engine === world.accountEngine ? personNow() : null),
      confirmAccount: async () => readAccount(),
      platformBaseUrl: () => new URL('https://platform.test'),
      platformToken: async () => (readAccount() ? world.token : null),
      refreshPlatformToken: async () => world.renewed,
      platformFetch: record('platform'),
      platformStreamFetch: record('platform'),
      onAccountChange: accountChange.on,
      beginSignIn: async () => world.signInResult,
      abandonSignIn: note('abandonSignIn', () => {}),
      signOutAccount: async () => {
        world.person = null
      },
    },
    state: {
      hostStateFor,
      broadcastHostState: note('broadcastHostState', () => {}),
      accountIncarnation: () => (personNow() ? world.incarnation : null),
      refreshDiskSpaceNow: async () => note('refreshDiskSpaceNow', () => {})(),
    },
    services: {
      logError: (context) => void logged.push(context),
      updateStateForPages: () => ({
        phase: world.update,
        version: null,
        current: '0.10.5',
        percent: null,
        channel: 'stable',
        problem: null,
      }),
      pokeKeepAwake: note('pokeKeepAwake', () => {}),
      retireWindowGrants: (page: Page) => note('retireWindowGrants', () => {})(page.id),
      readComputerUseState: () => world.computerUse,
      refreshComputerUseState: () => world.computerUse,
      setComputerUseEnabled: note('setComputerUseEnabled', () => world.computerUse),
      controlComputerUse: note('controlComputerUse', () => world.computerUse),
      respondComputerUseConsent: note('respondComputerUseConsent', () => world.computerUse),
      requestComputerUsePermission: note('requestComputerUsePermission', () => world.computerUse),
      openExternalSafely: async (url) => url.startsWith('https:'),
      handleUpdateCommand: async () => {},
      resolveOpenInFolder: async (window, folder) =>
        folder === null || folder === window.folder ? window.folder : null,
      searchFolderText: async () => ({ matches: [], truncated: false }),
      tapSimulator: async () => note('tapSimulator', () => {})(),
    },
  })

  /** Other services answer nothing here; a test binds what it wants to see called. */
  function bind(others: Partial<Handlers<WindowContext>> = {}) {
    bridge.registerMainIpc({ 'vl:state': hostStateFor, ...bridge.handlers, ...others } as Handlers<WindowContext>)
  }

  function createEngine(folder: string | null) {
    const endpoint = new URL(`http://127.0.0.1:${++ports}`)
    const engine = {
      connected: { endpoint, token: `engine-${ports}` } as { endpoint: URL; token: string } | null,
      connection: () => engine.connected && { ...engine.connected },
      mode: { kind: 'launch', workspace: folder },
      view: { state: 'ready', source: 'launched', commit: null, version: null, message: null },
    }
    return engine as typeof engine & EngineSupervisor
  }

  async function openWindow(folder: string | null = '/project', engine = createEngine(folder)) {
    const window = await shell.openWindow({
      prepare(made) {
        windowContexts.set(made.page.id, {
          window: made,
          slot: '',
          folder,
          engine,
          unwatch() {},
          startCommit: undefined,
          updated: false,
          subscriptions: new Map(),
        })
      },
    })
    return windowContexts.get(window.page.id)!
  }

  return Object.assign(world, { bridge, bind })
}

const computerUseOff: ComputerUseState = {
  platform: 'linux',
  available: true,
  enabled: false,
  running: false,
  mode: 'off',
  cleanupPending: false,
  permissions: { accessibility: 'unknown', screenRecording: 'unknown' },
  checks: [],
  sessions: [],
  pendingConsent: null,
  error: null,
}
