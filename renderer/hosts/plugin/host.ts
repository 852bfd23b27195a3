/**
 * The page in a frame that runs a plugin's interface. It has no origin and no network but the plugin's own files, and hears
 * only the page around it.
 */
import {
  type FromPluginFrame,
  PLUGIN_HOST_TIMEOUT_MS,
  type PluginInit,
  pluginFrameMinHeight,
  type ToPluginFrame,
} from '#core/plugins/messages.ts'
import { resolvePluginEntryUrl } from '#core/plugins/urls.ts'
import { tellOfForms } from '#renderer/hosts/forms.ts'
import { stayHere } from '#renderer/hosts/links.ts'
import { createPluginContext, type PluginContext } from './context.ts'
import { drawInterface } from './draw.tsx'
import { watchHeight } from './height.ts'
import { loadScript, loadStyle } from './load.ts'
import { createModules } from './modules.ts'
import { createRoutes } from './routes.ts'
import { createPluginSlotRegistry } from './slots.ts'
import { createSurroundings } from './surroundings.ts'
import { createTheme } from './theme.ts'

/** The browser adds whether the person has just pressed something here. */
const how = { targetOrigin: '*', includeUserActivation: true }

const tell = (message: FromPluginFrame) => parent.postMessage(message, how)

export function startPluginHost(): void {
  const query = new URLSearchParams(location.search)
  const [base, entry] = [query.get('base') ?? '', query.get('entry') ?? '']
  const surroundings = createSurroundings()
  const theme = createTheme()
  const routes = createRoutes(base, (id, request) => tell({ type: 'ridavuz:plugin-route-request', id, ...request }))
  const modules = createModules(base, entry, { script: loadScript, style: loadStyle })
  let begin: (init: PluginInit) => void = () => {}
  const first = new Promise<PluginInit>((done) => (begin = done))
  let redraw = () => {}
  let state: 'starting' | 'ready' | 'failed' = 'starting'

  function fail(error: unknown) {
    if (state === 'failed') return
    state = 'failed'
    tell({ type: 'ridavuz:plugin-error', message: pluginFrameErrorText(error) })
  }

  /** Later it is the plugin's own affair, as long as it can be drawn. */
  function failAtStart(error: unknown) {
    if (state === 'starting') fail(error)
  }

  function hear(message: ToPluginFrame) {
    if (message.type === 'ridavuz:plugin-route-response') return routes.settle(message)
    if (message.type !== 'ridavuz:plugin-init' && message.type !== 'ridavuz:plugin-context') return
    surroundings.setContext(message.context)
    if (message.type === 'ridavuz:plugin-context') return
    theme.apply(message.look)
    surroundings.setLook(message.look)
    surroundings.setSettings(message.settings)
    begin(message)
    redraw()
  }

  async function boot() {
    const url = resolvePluginEntryUrl(base, entry)
    if (!url) throw new Error('the plugin entry URL is invalid')
    const { slot } = await inTime(first)
    globalThis.fetch = routes.fetchRoute
    const plugin = await inTime(modules.run(url))
    if (!canApply(plugin)) throw new Error('the plugin entry has no apply function')

    const slots = createPluginSlotRegistry(slot)
    const { fetchRoute } = routes
    const act: Parameters<typeof createPluginContext>[0]['act'] = (action) =>
      tell({ type: 'ridavuz:plugin-action', ...action })
    await plugin.apply(createPluginContext({ base, slots, surroundings, theme, fetchRoute, act }))
    const mounts = slots.entriesOfSlot(slot)
    if (mounts.length === 0) throw new Error(`the plugin registered no component for ${slot}`)
    redraw = drawInterface(mounts, fail)
    await drawn()
    if (state !== 'starting') return
    state = 'ready'
    tell({ type: 'ridavuz:plugin-ready', slot })
    watchHeight(pluginFrameMinHeight(slot), (height) => tell({ type: 'ridavuz:plugin-height', height }))
  }

  Object.defineProperty(globalThis, '__ModuleLoader__', { value: Object.freeze({ load: modules.load }) })
  addEventListener('message', ({ source, data }: MessageEvent) => {
    if (source === parent && typeof data === 'object' && data !== null) hear(data)
  })
  addEventListener('click', stayHere)
  tellOfForms()
  addEventListener('error', ({ error, message }) => failAtStart(error ?? message))
  addEventListener('unhandledrejection', ({ reason }) => failAtStart(reason))
  boot().catch(fail)
}

const canApply = (plugin: unknown): plugin is { apply(context: PluginContext): unknown } =>
  typeof (plugin as { apply?: unknown } | null | undefined)?.apply === 'function'

function inTime<Value>(promise: Promise<Value>): Promise<Value> {
  const late = new Promise<never>((_, failed) => {
    setTimeout(() => failed(new Error('the plugin host timed out')), PLUGIN_HOST_TIMEOUT_MS)
  })
  // Nobody waits for it once the other has come.
  late.catch(() => {})
  return Promise.race([promise, late])
}

/** A frame that nobody can see yet may have to wait long for its picture. */
const drawn = () =>
  new Promise<void>((done) => {
    requestAnimationFrame(() => done())
    setTimeout(done, 120)
  })

function pluginFrameErrorText(error: unknown): string {
  const text = error instanceof Error ? error.message : error
  return typeof text === 'string' && text ? text.slice(0, 320) : 'Plugin UI failed to load.'
}
