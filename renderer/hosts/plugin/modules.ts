/**
 * How the scripts of an interface come together. Each hands over one module by `__ModuleLoader__.load`; its factory gets a
 * `require` for what pages share, and `require.async` for further scripts and styles that lie beside the first.
 */
import * as React from 'react'
import * as jsxRuntime from 'react/jsx-runtime'
import * as ReactDom from 'react-dom'
import * as ReactDomClient from 'react-dom/client'
import { resolvePluginModuleUrl } from '#core/plugins/urls.ts'
import { type ElementProps, rewritePluginImageProps } from './images.ts'

type Make = (what: unknown, props: ElementProps, ...more: unknown[]) => unknown

/** One React for page and plugin: two would not know each other's hooks. Only its pictures come from elsewhere. */
function sharedModules(base: string) {
  const rewrite = (type: unknown, props: ElementProps) => rewritePluginImageProps(base, type, props)
  const rewriting =
    (make: unknown): Make =>
    (type, props, ...more) =>
      (make as Make)(type, rewrite(type, props), ...more)
  const cloneElement: Make = (element, props, ...more) =>
    (React.cloneElement as Make)(element, rewrite((element as React.ReactElement).type, props), ...more)
  const { jsx, jsxs } = jsxRuntime
  return new Map<string, unknown>([
    ['react', withDefault({ ...React, createElement: rewriting(React.createElement), cloneElement })],
    ['react/jsx-runtime', withDefault({ ...jsxRuntime, jsx: rewriting(jsx), jsxs: rewriting(jsxs) })],
    ['react-dom', ReactDom],
    ['react-dom/client', ReactDomClient],
  ])
}

/** Some scripts ask for a module, and some for what it exports by default. */
function withDefault(module: Record<string, unknown>) {
  module.default = module
  return Object.freeze(module)
}

export interface Require {
  (specifier: string): unknown
  async(specifier: string): Promise<unknown>
}

export interface PluginModule {
  id: string
  factory(require: Require): unknown
}

interface Taker {
  taken?: PluginModule
}

export interface Loaders {
  script(url: URL): Promise<void>
  style(url: URL): Promise<void>
}

const isModule = (module: Partial<PluginModule> | undefined): module is PluginModule =>
  typeof module?.id === 'string' && module.id !== '' && typeof module.factory === 'function'

export function createModules(base: string, entry: string, loaders: Loaders) {
  /** Gets the module that a script hands over, while one loads. */
  let taker: Taker | null = null
  /** Scripts are told apart by when they come: one after another. */
  let queue: Promise<unknown> = Promise.resolve()
  const files = new Map<string, Promise<unknown>>()
  const shared = sharedModules(base)

  function load(module: Partial<PluginModule> | undefined): void {
    if (!isModule(module)) throw new Error('the plugin entry is invalid')
    if (!taker || taker.taken) throw new Error('only one plugin entry may load here')
    taker.taken = module
  }

  async function loadModule(url: URL, missing: string) {
    const own: Taker = {}
    taker = own
    try {
      await loaders.script(url)
    } finally {
      taker = null
    }
    if (!own.taken) throw new Error(missing)
    return own.taken
  }

  /** Loads the first script, and answers what its module exports. */
  async function run(url: URL): Promise<unknown> {
    const { factory } = await loadModule(url, 'the plugin entry did not register a module')
    // What it makes can be only the way to the real one, which it hands over meanwhile.
    const real: Taker = {}
    taker = real
    try {
      const made = factory(require)
      return real.taken ? real.taken.factory(require) : made
    } finally {
      taker = null
    }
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
    const loading = queue
      .then(() => loadModule(url, 'the plugin chunk did not register a module'))
      .then(({ factory }) => factory(require))
    queue = loading.catch(() => {})
    return loading
  }

  return { load, run }
}
