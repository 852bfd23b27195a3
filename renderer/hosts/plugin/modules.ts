/**
 * How the scripts of an interface come together. Each hands over one module by `__ModuleLoader__.load`; its factory gets a
 * `require` for what pages share, and `require.async` for further scripts and styles that lie beside the first.
 */
import * as React from 'react'
import * as jsxRuntime from 'react/jsx-runtime'
import * as ReactDom from 'react-dom'
import * as ReactDomClient from 'react-dom/client'
import { resolvePluginModuleUrl } from '#core/plugins/urls.ts'

/** One React for page and plugin: two would not know each other's hooks. */
const shared = new Map<string, unknown>([
  ['react', React],
  ['react/jsx-runtime', jsxRuntime],
  ['react-dom', ReactDom],
  ['react-dom/client', ReactDomClient],
])

export interface Require {
  (specifier: string): unknown
  async(specifier: string): Promise<unknown>
}

export interface PluginModule {
  id: string
  factory(require: Require): unknown
}

export interface Loaders {
  script(url: URL): Promise<void>
  style(url: URL): Promise<void>
}

const isModule = (module: Partial<PluginModule> | undefined): module is PluginModule =>
  typeof module?.id === 'string' && module.id !== '' && typeof module.factory === 'function'

export function createModules(base: string, entry: string, loaders: Loaders) {
  /** Gets the module that a script hands over, while one loads. */
  let taker: { taken?: PluginModule } | null = null
  /** Scripts are told apart by when they come: one after another. */
  let queue: Promise<unknown> = Promise.resolve()
  const files = new Map<string, Promise<unknown>>()

  function load(module: Partial<PluginModule> | undefined): void {
    if (!isModule(module)) throw new Error('the plugin entry is invalid')
    if (!taker || taker.taken) throw new Error('only one plugin entry may load here')
    taker.taken = module
  }

  async function loadModule(url: URL, missing: string) {
    const own: { taken?: PluginModule } = {}
    taker = own
    try {
      await loaders.script(url)
    } finally {
      taker = null
    }
    if (!own.taken) throw new Error(missing)
    return own.taken.factory(require)
  }

  const require: Require = Object.assign(
    (specifier: string) => {
      if (!shared.has(specifier)) throw new Error(`the plugin requested the unavailable module ${specifier}`)
      return shared.get(specifier)
    },
    { async: requireLater },
  )

  async function requireLater(specifier: string) {
    if (shared.has(specifier)) return shared.get(specifier)
    const name = /\.\w+$/.test(specifier) ? specifier : `${specifier}.js`
    const file = resolvePluginModuleUrl(base, entry, name)
    const kind = /\.(?:css|[mc]?js)$/i.exec(name)?.[0].toLowerCase()
    if (!file || !kind) return require(specifier)
    const known = files.get(file.relative)
    if (known) return known
    const loading = kind === '.css' ? loaders.style(file.url).then(() => ({})) : loadChunk(file.url)
    files.set(file.relative, loading)
    // Whoever asks again has another try.
    loading.catch(() => files.delete(file.relative))
    return loading
  }

  function loadChunk(url: URL) {
    const loading = queue.then(() => loadModule(url, 'the plugin chunk did not register a module'))
    queue = loading.catch(() => {})
    return loading
  }

  return {
    load,
    /** Loads the first script, and answers what its module exports. */
    run: (url: URL): Promise<unknown> => loadModule(url, 'the plugin entry did not register a module'),
  }
}
