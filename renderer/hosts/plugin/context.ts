/**
 * What a plugin's `apply` is given: all that it sees of the application, and all that it may do there. To ask for anything
 * else is an error that names it.
 */
import type { PluginAction } from '#core/plugins/messages.ts'
import { pluginRouteBase, resolvePluginRouteUrl } from '#core/plugins/urls.ts'
import type { Off } from '#core/signal.ts'
import type { createRoutes } from './routes.ts'
import { createSettings } from './settings.ts'
import { begin, type createPluginSlotRegistry } from './slots.ts'
import type { Surroundings } from './surroundings.ts'
import { createTranslator } from './texts.ts'
import type { createTheme } from './theme.ts'
import { createViews, once } from './views.ts'

export interface ContextNeeds {
  base: string
  slots: ReturnType<typeof createPluginSlotRegistry>
  surroundings: Surroundings
  theme: ReturnType<typeof createTheme>
  fetchRoute: ReturnType<typeof createRoutes>['fetchRoute']
  act(action: PluginAction): void
}

export type PluginContext = ReturnType<typeof createPluginContext>

export function createPluginContext({ base, slots, surroundings, theme, fetchRoute, act }: ContextNeeds) {
  const { on, off, emit, subscribe } = surroundings
  const now = surroundings.context
  const baseUrl = pluginRouteBase(base)?.href ?? base
  const url = (path: string) => resolvePluginRouteUrl(base, path)?.href ?? baseUrl
  const provided = new Map<string, unknown>()

  const context = {
    slots,
    theme: {
      overrideTokens: theme.overrideTokens,
      getTheme: () => ({ active: { colorScheme: surroundings.look().theme } }),
      onChange: (hear: (theme: unknown) => void) => on('theme:changed', hear),
    },
    locale: createTranslator(() => surroundings.look().locale),
    logger: createLogger(),
    effect: begin,

    ...{ on, emit, events: { on, off, emit } },

    fetch: fetchRoute,
    api: { baseUrl, url, fetch: fetchRoute },
    connection: {
      get connected() {
        return now().connected
      },
      get status() {
        return statusOf(now())
      },
      getSnapshot: once(now, (given) => ({ status: statusOf(given), connected: given.connected, baseUrl })),
      ...{ baseUrl, subscribe, fetch: fetchRoute },
      on: (event: string, hear: (value: unknown) => void) => on(`connection:${event}`, hear),
    },
    ...createViews(surroundings),

    settings: createSettings({ surroundings, act }),
    notifications: createNotifications(act),
    commands: createCommands(act),

    // What parts of a plugin have for each other
    get: (name: string): unknown =>
      provided.has(name) ? provided.get(name) : Object.hasOwn(context, name) ? Reflect.get(context, name) : undefined,
    provide(name: string, value: unknown): Off {
      if (typeof name !== 'string' || name === '' || name.length > 128) return () => {}
      provided.set(name, value)
      return () => {
        if (provided.get(name) === value) provided.delete(name)
      }
    },
    /** Runs only when all of that is there. */
    inject(names: string | readonly string[], setup: (context: unknown) => unknown): () => unknown {
      const isThere = [names].flat().every((name) => context.get(name) !== undefined)
      const end = isThere && setup(strict)
      return typeof end === 'function' ? (end as () => unknown) : () => {}
    },
  }
  const strict: typeof context = new Proxy(context, {
    get(given, name) {
      if (typeof name === 'symbol' || Object.hasOwn(given, name)) return Reflect.get(given, name)
      throw new Error(`ctx.${name} is not available in this plugin host`)
    },
  })
  return strict
}

const statusOf = ({ connected }: { connected: boolean }) => (connected ? 'connected' : 'disconnected')

function createLogger() {
  const level =
    (name: 'info' | 'warn' | 'error' | 'debug') =>
    (...values: unknown[]): void =>
      console[name]('[plugin]', ...values.slice(0, 8).map(inWords))
  return { info: level('info'), warn: level('warn'), error: level('error'), debug: level('debug') }
}

function inWords(value: unknown): string {
  if (value instanceof Error) return value.message.slice(0, 512)
  try {
    return String(typeof value === 'string' ? value : JSON.stringify(value)).slice(0, 512)
  } catch {
    return String(value).slice(0, 512)
  }
}

type Notice = Extract<PluginAction, { kind: 'notify' }>

function createNotifications(act: ContextNeeds['act']) {
  function show(notice: string | Partial<Pick<Notice, 'level' | 'title' | 'message'>>): void {
    const { level = 'info', title, message } = typeof notice === 'string' ? { title: notice } : notice
    const heading = title ?? message
    if (heading?.trim()) act({ kind: 'notify', level, title: heading, ...(title && message && { message }) })
  }
  /** One text is the title; of two it is the second. */
  const level =
    (name: Notice['level']) =>
    (message: string, title?: string): void =>
      show({ level: name, message, title })
  return { show, info: level('info'), success: level('success'), warning: level('warning'), error: level('error') }
}

type Command = (...args: unknown[]) => unknown

function createCommands(act: ContextNeeds['act']) {
  const own = new Map<string, Command>()
  /** What the plugin doesn't have itself is the application's. */
  function execute(command: string, ...args: unknown[]): unknown {
    const run = own.get(command)
    if (run) return run(...args)
    act({ kind: 'command', command, args })
    return undefined
  }
  return {
    ...{ execute, trigger: execute },
    register(name: string, run: Command): Off {
      own.set(name, run)
      return () => {
        if (own.get(name) === run) own.delete(name)
      }
    },
  }
}
