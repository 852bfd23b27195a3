/** For tests: the dialog in a window whose Engine has the providers that a test names. */
import '#core/look/index.css'
import { onTestFinished } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { ConnectHost } from '#renderer/connect/dialog/ConnectHost.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { closeConnect, type ConnectRequest, openConnect } from '#renderer/foundation/routes/connect.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { useFocusRecovery } from '#renderer/shell/stores/focusRecovery.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'

type Fields = Record<string, unknown>

export const provider = (id: string, more: Fields = {}): Fields => ({
  id,
  display_name: id,
  credentialState: 'missing',
  ...more,
})

/** As a window shows it. */
function Page() {
  useFocusRecovery()
  return <ConnectHost />
}

interface Options {
  providers?: Fields[]
  current?: string
  agents?: Fields[]
  /** By kind. */
  models?: Record<string, Fields[]>
  /** Asked first. */
  answer?(line: string, request: RequestEnvelope): RequestResult | Promise<RequestResult> | undefined
  host?: Partial<HostApi>
  state?: Partial<HostState>
  request?: ConnectRequest
}

export function showConnect({ providers = [], current, agents, models = {}, answer, host, ...more }: Options = {}) {
  const world = createWorld()
  const keys = new Map<string, string>()
  world.answer = (line, request) => answer?.(line, request) ?? usual(line, request)

  function usual(line: string, { body }: RequestEnvelope) {
    const [, kind = '', rest = ''] = /^\w+ \/v1\/providers\/([^/?]+)(\S*)/.exec(line) ?? []
    if (line === 'GET /v1/providers') {
      const known = (one: Fields) => (keys.has(String(one.id)) ? { ...one, credentialState: 'configured' } : one)
      return ok({ current, providers: providers.map(known) })
    }
    if (line.startsWith('GET /v1/agents/external')) return agents ? ok({ agents }) : refusal(404)
    if (line.startsWith('PUT') && rest.startsWith('/key')) keys.set(kind, String((body as Fields).key))
    if (line.startsWith('GET') && rest.startsWith('/models')) return ok({ provider: kind, models: models[kind] ?? [] })
    return kind ? ok() : undefined
  }

  const shown = showInWindow(<Page />, { world, state: hostState(more.state), ...(host && { host }) })
  const page = globalThis as unknown as { ridavuz?: HostApi }
  page.ridavuz = shown.api
  onTestFinished(() => {
    closeConnect()
    delete page.ridavuz
  })
  openConnect(more.request)
  return {
    ...shown,
    keys,
    step: () => document.querySelector<HTMLElement>('[data-connect-step]')?.dataset.connectStep,
    /** The requests whose method and path contain the text. */
    asked: (text: string) => world.fake.asked(text),
  }
}
